import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { CloudSession } from './cloud-account.ts'

/**
 * Keeps the runtime, the settings, the engine and the pages in step with the account: signed in, local only or signed
 * out.
 */
export interface AuthCoordinator {
  pushAuthLocalOnlyToWeb(): void
  /** Null: signed out. */
  pushAuthStateToWeb(session: CloudSession | null): void
  /** Tells the pages the state as it is known now. */
  syncWindowAuthState(): void

  activateVerifiedSession(session: CloudSession, options?: { readonly hydrateJobs: boolean }): void
  enterLocalOnlyMode(): Readonly<DesktopPrefs>
  exitLocalOnlyMode(): void
  /** In the background, a person whose account is still good notices nothing. */
  verifyAuthStateAsync(options?: { readonly background: boolean }): Promise<void>
  verifyAuthStateOnRecovery(reason: 'focus' | 'online' | 'resume'): Promise<void>
  performLogout(): Promise<void>
}
