import { Schema } from 'effect'
import { maybeText, text } from '#shared/json/schemas.ts'

/** Secrets that an agent asks the person for. None of these records holds one. */

/** How the secret reaches the agent. */
export const SecretDelivery = Schema.Literals(['memory', 'loopback_proxy', 'file'])
export type SecretDelivery = typeof SecretDelivery.Type

export const SecretRequestStatus = Schema.Literals(['pending', 'saved', 'declined', 'cancelled'])
export type SecretRequestStatus = typeof SecretRequestStatus.Type

export const SecretField = Schema.Struct({
  name: text,
  label: text,
  placeholder: maybeText,
  /** What is typed isn't shown. */
  secret: Schema.optional(Schema.Boolean),
})
export interface SecretField extends Schema.Schema.Type<typeof SecretField> {}

export const SecretRequest = Schema.Struct({
  id: text,
  sessionId: text,
  label: text,
  reason: text,
  url: maybeText,
  placeholder: maybeText,
  delivery: Schema.optional(SecretDelivery),
  fields: Schema.optional(Schema.Array(SecretField)),
  status: SecretRequestStatus,
  createdAtMs: Schema.Number,
})
export interface SecretRequest extends Schema.Schema.Type<typeof SecretRequest> {}

/** Asks for the key of a provider of models. */
export const SecretRequestCard = Schema.Struct({
  kind: Schema.Literal('secret_request'),
  cardKind: Schema.Literal('SecretRequestCard'),
  runtimeId: text,
  providerLabel: text,
  secretEnvVar: text,
  requestId: maybeText,
  /** Takes the answer. */
  submitEndpoint: text,
  /** A provider's key is never written to a file. */
  delivery: Schema.Literal('memory'),
  reason: text,
  docsUrl: maybeText,
  supportsOnePasswordRef: Schema.Boolean,
  onePasswordPlaceholder: text,
  fields: Schema.Array(SecretField),
})
export interface SecretRequestCard extends Schema.Schema.Type<typeof SecretRequestCard> {}
