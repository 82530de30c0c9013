/*
 * Wraps the account's recovery operations as commands for a dialog. Each of those that need the
 * security service goes through `ask`, which runs the work on it and turns a failure into a
 * refusal, so the dialog gets an Outcome either way. Copying needs no service and answers with a
 * plain boolean.
 */
import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import { extractErrorText } from '../../base/error-text.ts'
import type { AccountInput } from './account-states.ts'
import type { Outcome } from './outcome.ts'
import type { SecurityOperations } from './security-operations.ts'
import { E2eeSecurity } from './security-service.ts'

/** What the dialog of the recovery key asks for. No key ever goes into a log or into storage from here. */

export interface RecoveryStatus {
  readonly e2eeEnabled: boolean
  readonly isUnlocked: boolean
  /** Active ones. */
  readonly deviceCount: number
}

export const LoadAccountRecoveryStatus = command(
  'vantrel/LoadAccountRecoveryStatus',
  (account: AccountInput) =>
    ask('Unable to load encryption status.', async (security): Promise<Outcome<RecoveryStatus>> => {
      const { e2eeEnabled, isUnlocked, devices, registryError } = await security.loadSnapshot(account)
      // A snapshot can arrive along with a registry error. Its device list isn't reported then, as
      // a count from it could mislead.
      if (registryError !== null) return { ok: false, message: registryError }
      // Pending and revoked devices don't count: one active and one pending give 1.
      const deviceCount = devices.filter(({ status }) => status === 'active').length
      return { ok: true, e2eeEnabled, isUnlocked, deviceCount }
    }),
  { mode: 'switch' },
)

/** Gives the key once it opens the account. */
export const GenerateAccountRecoveryKey = command(
  'vantrel/GenerateAccountRecoveryKey',
  (account: AccountInput) =>
    ask('Unable to generate recovery key.', (security) => security.generateAndUploadRecoveryKit(account)),
  { mode: 'queue' },
)

/**
 * The key is split from the account's fields, so it is passed on only as `recoveryKeyInput`.
 */
export const UnlockAccountRecoveryKey = command(
  'vantrel/UnlockAccountRecoveryKey',
  ({ key, ...account }: AccountInput & { readonly key: string }) =>
    ask('Recovery key was not accepted.', (security) =>
      security.unlockWithRecoveryKit({ ...account, recoveryKeyInput: key }),
    ),
  { mode: 'queue' },
)

/** Whether the text is on the clipboard. */
export const CopyAccountRecoveryKey = command('vantrel/CopyAccountRecoveryKey', ({ text }: { text: string }) =>
  Effect.tryPromise(() => navigator.clipboard.writeText(text)).pipe(Effect.isSuccess),
)

/**
 * A refusal with an empty message, whether it was returned or made from an error, gets `fallback`,
 * so the dialog has something to show. Successes pass unchanged.
 */
const ask = <Success extends object>(
  fallback: string,
  work: (security: SecurityOperations) => Promise<Outcome<Success>>,
): Effect.Effect<Outcome<Success>, never, E2eeSecurity> =>
  E2eeSecurity.use((security) => security.use(work)).pipe(
    Effect.catch(({ message }) => Effect.succeed({ ok: false as const, message: extractErrorText(message) })),
    Effect.map((outcome) => (outcome.ok || outcome.message ? outcome : { ok: false as const, message: fallback })),
  )
