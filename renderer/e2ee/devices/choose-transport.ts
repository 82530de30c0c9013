import { E2eeSecurityError } from './errors.ts'
import { LocalE2eeRegistry } from './local-registry.ts'
import type { E2eeRpcTransport, E2eeTransportChoice } from './registry.ts'

const LOCAL_ACCOUNT = 'acct_local_workspace'
export const CLOUD_AWAY = "Vantrel Cloud can't be reached."

export const normalizeE2eeAccountId = (accountId: unknown): string =>
  (typeof accountId === 'string' && accountId.trim()) || LOCAL_ACCOUNT

/**
 * Where an account's keys are registered. Somebody who is signed in always gets the cloud's registry or a failure: with one
 * of this browser's own, they would have a second chain of keys that no other device knows.
 */
export async function resolveE2eeTransport(
  accountId: string | null,
  signedIn: boolean,
  askCloud: () => Promise<Omit<E2eeTransportChoice, 'transportMode'> | null>,
): Promise<E2eeTransportChoice> {
  const { __VX_E2EE_RPC__: given } = globalThis as { __VX_E2EE_RPC__?: E2eeRpcTransport }
  if (given) return { accountId: normalizeE2eeAccountId(accountId), rpc: given, transportMode: 'convex_live' }
  if (!signedIn) {
    const local = normalizeE2eeAccountId(accountId)
    return { accountId: local, rpc: LocalE2eeRegistry(local), transportMode: 'local_device' }
  }
  const cloud = await askCloud()
  if (cloud) return { ...cloud, transportMode: 'convex_live' }
  const [operation, reason] = ['resolveE2eeTransport', 'CLOUD_UNREACHABLE']
  throw new E2eeSecurityError({ operation, reason, message: CLOUD_AWAY })
}
