/*
 * Keeps the handlers that plugins register for each hook and runs them one after another, in the
 * order of registration, on the same event object. A failure either stops the run or is logged,
 * depending on the hook.
 */
import { Cause, Effect, Exit } from 'effect'
import type { Handler } from '../contract/plugin.ts'
import type { EngineHooks, GuardingHook, HookFailure, Hooks } from '../parts.ts'

/**
 * When a handler of these fails, the run fails too and later handlers aren't called. With other
 * hooks, the next handler still gets its turn.
 */
const guarding: ReadonlySet<string> = new Set<GuardingHook>([
  'http.request',
  'context',
  'execute.before',
  'matches.found',
  'evaluate',
  'create.before',
])

interface Registration {
  readonly pluginID: string
  readonly handler: Handler<never>
  readonly providerID?: string
}

export function makeHooks(): Hooks {
  const registered = new Map<keyof EngineHooks, Registration[]>()

  const run = Effect.fnUntraced(function* (name: keyof EngineHooks, event: unknown, providerID?: string) {
    for (const registration of registered.get(name) ?? []) {
      // A handler registered without a provider runs for all of them, one with a provider just for
      // its own.
      if (registration.providerID !== undefined && registration.providerID !== providerID) continue
      const exit = yield* Effect.exit(handle(registration.handler as Handler<unknown>, event))
      if (Exit.isSuccess(exit)) continue
      const cause = Cause.squash(exit.cause)
      if (guarding.has(name))
        return yield* Effect.fail<HookFailure>({ _tag: 'HookFailure', message: reason(cause), cause })
      yield* Effect.logWarning(`The ${name} hook of ${registration.pluginID} failed.`, exit.cause)
    }
  })

  return {
    run: run as Hooks['run'],
    register(pluginID, name, handler, providerID) {
      const list = registered.get(name) ?? []
      // A new list takes the old one's place, so a run under way keeps to the handlers it started
      // with.
      registered.set(name, [...list, { pluginID, handler, providerID }])
    },
  }
}

const handle = (handler: Handler<unknown>, event: unknown) =>
  Effect.suspend(() => {
    // Called within the suspended effect, so that a handler that throws ends up in the same exit
    // as one whose effect fails.
    const work = handler(event) ?? Effect.void
    return Effect.isEffect(work) ? work : Effect.die(new TypeError('A hook must give an effect or nothing.'))
  })

const reason = (cause: unknown) => (cause instanceof Error && cause.message ? cause.message : String(cause))
