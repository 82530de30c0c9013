/*
 * Offers the account's recovery key to the chat by way of the security service. Each operation
 * hands its work to `ask`, which reaches the service and gives failures the transport's error
 * type. A refusal by the service is different: it comes back as a normal answer with `ok: false`
 * and a message.
 */
import { Effect } from 'effect'
import type { SecurityOperations } from '../e2ee/devices/security-operations.ts'
import { E2eeSecurity } from '../e2ee/devices/security-service.ts'
import { type ChatRecovery, ChatTransportError, type ChatTransportPlatform } from './chat-transport.ts'

/** The recovery key of an account, the same for every host. */
export function chatRecovery(platform: ChatTransportPlatform): ChatRecovery {
  const isDesktop = platform === 'desktop'
  const inputOf = (accountId: string) => ({ accountId: accountId.trim(), signedIn: true, isDesktop })
  return {
    getRecoveryStatus: (given = '') =>
      ask(async (security) => {
        const accountId = given.trim() || null
        // A snapshot that cannot be loaded counts as none. The status then tells whether any
        // account is unlocked here and reports no recovery key, though it still names the account.
        const snapshot = accountId && (await security.loadSnapshot(inputOf(accountId)).catch(() => null))
        return {
          unlocked: snapshot ? snapshot.isUnlocked : await security.isAnyAccountUnlocked(),
          hasRecoveryKey: snapshot ? snapshot.e2eeEnabled : false,
          accountId,
          isDesktop,
        }
      }),
    generateRecoveryKey: (accountId) =>
      ask(async (security) => {
        const made = await security.generateAndUploadRecoveryKit(inputOf(accountId))
        return made.ok
          ? { ok: true, recoveryKey: made.recoveryKeyFormatted, error: null }
          : { ok: false, recoveryKey: null, error: made.message }
      }),
    unlockWithRecoveryKey: ({ accountId, recoveryKey }) =>
      ask(async (security) => {
        const unlocked = await security.unlockWithRecoveryKit({ ...inputOf(accountId), recoveryKeyInput: recoveryKey })
        return { ok: unlocked.ok, error: unlocked.ok ? null : unlocked.message }
      }),
  }
}

/**
 * Callers have to provide `E2eeSecurity`; just the message of a failure is kept.
 */
const ask = <Answer>(work: (security: SecurityOperations) => Promise<Answer>) =>
  E2eeSecurity.use((security) => security.use(work)).pipe(
    Effect.mapError(({ message }) => new ChatTransportError({ message })),
  )
