import { booleanOf, type JsonRecord, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/** What an agent has given a tool. A value of the wrong type counts as missing. */
export class ToolArguments {
  readonly #given: JsonRecord

  constructor(given: unknown) {
    this.#given = recordOf(given) ?? {}
  }

  /** As it was given. */
  value(name: string): unknown {
    return this.#given[name]
  }

  /** Trimmed; undefined when nothing is left. */
  text(name: string): string | undefined {
    return trimmedTextOf(this.#given[name])
  }

  /** Several of them; those that were not given are missing in the record. */
  texts<Name extends string>(...names: readonly Name[]): { readonly [Each in Name]?: string } {
    return this.#pick(names, trimmedTextOf)
  }

  /** With their blanks, also empty ones. */
  rawTexts<Name extends string>(...names: readonly Name[]): { readonly [Each in Name]?: string } {
    return this.#pick(names, textOf)
  }

  flags<Name extends string>(...names: readonly Name[]): { readonly [Each in Name]?: boolean } {
    return this.#pick(names, booleanOf)
  }

  numbers<Name extends string>(...names: readonly Name[]): { readonly [Each in Name]?: number } {
    return this.#pick(names, numberOf)
  }

  #pick<Name extends string, Value>(names: readonly Name[], read: (value: unknown) => Value | undefined) {
    const found = names.map((name) => [name, read(this.#given[name])] as const)
    return Object.fromEntries(found.filter(([, value]) => value !== undefined)) as { [Each in Name]?: Value }
  }

  isTrue(name: string): boolean {
    return this.#given[name] === true
  }

  /** The entries that aren't blank. */
  list(name: string): readonly string[] {
    const given = this.#given[name]
    return Array.isArray(given) ? given.filter((entry) => typeof entry === 'string' && entry.trim() !== '') : []
  }

  choice<Choice extends string>(name: string, choices: readonly Choice[]): Choice | undefined {
    return choices.find((choice) => choice === this.text(name))
  }

  /** A whole number within limits. */
  whole(name: string, usual: number, least: number, most = Number.MAX_SAFE_INTEGER): number {
    return Math.min(Math.max(Math.floor(numberOf(this.#given[name]) ?? usual), least), most)
  }
}
