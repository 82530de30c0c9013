/** What the build puts into the page; nothing of it is there in tests. */
interface ImportMetaEnv {
  readonly VX_VERSION?: string
  /** `dev` or `production`; empty outside releases. */
  readonly VX_CHANNEL?: string
  /** Of the catalogue of shared models, for a page that has no program to ask. */
  readonly VX_DRIFTMARK_URL?: string
}

interface ImportMeta {
  readonly env: ImportMetaEnv
}
