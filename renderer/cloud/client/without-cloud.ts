import type { Failed } from './cloud-command.ts'

/** What commands answer on a page without the cloud, where they have nothing better. */
export const noCloud: Failed = { _tag: 'Failed', message: 'Vantrel Cloud is not available here.' }

/** Owns the records that such a page makes up. */
export const LOCAL_ACCOUNT_ID = 'ceah_wiykm_qxo'

/** A name as a part of an address; runs of other characters than letters and digits are one hyphen. */
export const slugOf = (name: string): string => name.toLowerCase().replace(/[^a-z0-9]+/g, '-')
