/**
 * Where the maker's site is reached. A release puts its own addresses here; these never resolve, so a build without
 * them talks to nobody.
 */
export const CLOUD_ORIGIN = 'https://vantrel.example'
export const STAGING_ORIGIN = 'https://staging.vantrel.example'
