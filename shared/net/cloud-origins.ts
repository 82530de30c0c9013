/**
 * Where the maker's services are reached. A release puts its own addresses here; these never resolve, so a build without
 * them talks to nobody.
 */
export const CLOUD_ORIGIN = 'https://vantrel.example'
export const STAGING_ORIGIN = 'https://staging.vantrel.example'
/** Knows who signs in. */
export const SIGN_IN_ORIGIN = 'https://sign-in.vantrel.example'
/** Keeps what an account's devices share, unless the cloud names another place. */
export const REALTIME_ORIGIN = 'https://realtime.vantrel.example'
