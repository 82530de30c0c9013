import type { AntigravityDelegateStatus } from '#shared/contracts/antigravity-status.ts'
import type { ExternalAgents } from './external-agents.ts'
import type { DelegateManager } from './manager.ts'

/** Google Antigravity as the settings use it: it can be installed and signed in from here. */
export type AntigravitySetup = NonNullable<ExternalAgents['antigravity']> &
  Pick<DelegateManager<never, never, AntigravityDelegateStatus>, 'status'> & {
    /** Looks how it stands, and what `status` tells from now on. Quotas are asked for anew only when that is forced. */
    probe(options?: { readonly forceQuotaRefresh?: boolean }): Promise<AntigravityDelegateStatus>
    /** Fails with the reason for people. */
    installCli(): Promise<AntigravityDelegateStatus>
    /** The same. The sign-in has only begun when this resolves. */
    startLogin(): Promise<{ readonly authUrl?: string }>
    /** False when nobody is signing in. Fails when the code is refused. */
    submitLoginCode(code: string): Promise<boolean>
    cancelLogin(): Promise<void>
  }
