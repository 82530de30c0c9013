import type { JsonRecord } from '../../json/fields.ts'

/**
 * Calls that pages make, by name: what the page says, and what it gets beside `ok`. An area of the program is an
 * interface like this one, in a file of its own in this folder:
 *
 *     export interface WorkspaceCalls {
 *       ideGitDiff(file: { path: string; mode?: 'working' | 'staged' }): GitFileDiff
 *     }
 */
export type CallTable<Table> = { readonly [Name in keyof Table]: Call }

type Call = (said: never) => unknown

/** What the page says with a call. */
export type Said<Method> = Method extends (said: infer Fields) => unknown ? Fields : never

/** What the main process answers. */
export type Answer<Method> = Method extends (said: never) => infer Fields ? (Fields extends void ? {} : Fields) : never

/** What the page gets. Without `ok` there is a sentence for the person, and perhaps a part of the answer. */
export type Reply<Method> =
  | ({ readonly ok: true; readonly error?: undefined } & Answer<Method>)
  | ({ readonly ok: false; readonly error: string } & Partial<Answer<Method>>)

/** Calls of areas that have no interface yet. */
export type UntypedCalls = Readonly<Record<string, (said: JsonRecord) => JsonRecord>>
