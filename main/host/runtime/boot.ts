import type { ShellPage } from '#platform/shell/types.ts'

/** What came before the runtime was there, each in the order of its arrival. */
export interface EarlyArrivals {
  /** `vantrel://` links. */
  readonly links: readonly string[]
  readonly messages: readonly { readonly payload: unknown; readonly sender: ShellPage }[]
}
