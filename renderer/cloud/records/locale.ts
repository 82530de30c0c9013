import { Schema } from 'effect'

/** The languages of the interface. */
export const Locale = Schema.Literals(['en', 'es', 'fr', 'de', 'ja'])
export type Locale = typeof Locale.Type
