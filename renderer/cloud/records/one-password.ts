import { Schema } from 'effect'

/** Secrets that are named instead of typed: the person's password manager holds them. */

export const OnePasswordSourceKind = Schema.Literals([
  'one_password_cli',
  'one_password_service_account',
  'one_password_connect',
])
export type OnePasswordSourceKind = typeof OnePasswordSourceKind.Type

export const OnePasswordSource = Schema.Struct({
  id: Schema.String,
  kind: OnePasswordSourceKind,
  label: Schema.String,
  referencePlaceholder: Schema.String,
  /** Shown for a text that is no reference. */
  invalidReferenceMessage: Schema.String,
})
export interface OnePasswordSource extends Schema.Schema.Type<typeof OnePasswordSource> {}

const segment = '[A-Za-z0-9._-](?:[A-Za-z0-9 ._-]*[A-Za-z0-9._-])?'
const reference = new RegExp(`^op://${segment}(?:/${segment}){2,3}(?:\\?[a-z-]+=[A-Za-z0-9_-]+)?$`)

/** Whether a text has the form `op://vault/item/field` or `op://vault/item/section/field`. */
export const isOnePasswordReference = (text: string): boolean => reference.test(text)
