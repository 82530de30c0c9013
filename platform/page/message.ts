/** What a component is made of; each component declares one interface of this form. */
export interface Shape {
  props: object
  model: object
  /** Payload by message tag; `{}` for none. */
  messages: object
  /** Payload by event tag; events go to the parent. */
  events: object
  /** Values read from components above, `null` when none is there. */
  shared?: object
}

/** The form of every component, for code that treats all alike. */
export interface AnyShape extends Shape {
  props: Readonly<Record<string, unknown>>
  messages: Readonly<Record<string, object>>
  events: Readonly<Record<string, object>>
  shared: Readonly<Record<string, unknown>>
}

/** Any component's message. */
export type AnyMessage = Tagged<AnyShape['messages']>

/** Hands a component what its command or subscription sends, if that is still wanted when its turn comes. */
// biome-ignore lint/suspicious/noConfusingVoidType: a command may have no result
export type Answer = (message: AnyMessage | null | void, isWanted: () => boolean) => void

/** The tagged records of a payload map: `{ _tag: 'ChangedNote', value: string } | …` */
export type Tagged<M, K extends keyof M = keyof M> = { [T in K]: { readonly _tag: T } & Readonly<M[T]> }[K]

/** What a call takes: nothing, or an argument that may be left out when all its fields are optional. */
export type Call<Args> = [FieldOf<Args>] extends [never] ? [] : {} extends Args ? [args?: Args] : [args: Args]

/** The fields of all members of a union; `keyof` alone names only those that all have. */
type FieldOf<Args> = Args extends unknown ? keyof Args : never

export type Constructors<M> = { readonly [T in keyof M]: (...payload: Call<M[T]>) => Tagged<M, T> }

/** One constructor per tag: `Msg.ChangedNote({ value })`, `Msg.ClickedStop()`. */
export function tagged<M extends object>(): Constructors<M> {
  // The tags are known to the compiler only, so each constructor is made when it is first asked for.
  return new Proxy(Object.create(null), {
    get: (made, tag) => {
      made[tag] ??= (payload?: object) => ({ ...payload, _tag: tag })
      return made[tag]
    },
  })
}

/** The model with changes; the same reference when nothing changes. */
export function set<M extends object>(model: M, changes: { readonly [K in keyof M]?: M[K] }): M {
  for (const field in changes) {
    if (!Object.is(model[field], changes[field])) return { ...model, ...changes }
  }
  return model
}
