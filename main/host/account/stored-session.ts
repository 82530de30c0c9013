import { existsSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { resolveConfigRoot } from '../../base/env/config-folder.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import type { CloudSession } from './cloud-account.ts'

/** The session as it outlives the program: the account in a file, the tokens where the keyring seals them. */
export class StoredSession {
  readonly #file: string
  readonly #accessToken: SecretSlot
  readonly #refreshToken: SecretSlot

  constructor(secret: (name: string) => SecretSlot, file = path.join(resolveConfigRoot(), 'desktop-auth.json')) {
    this.#file = file
    this.#accessToken = secret('workos.access_token')
    this.#refreshToken = secret('workos.refresh_token')
  }

  /** Null also for an account of another cloud. */
  load(origin: string): CloudSession | null {
    if (!existsSync(this.#file)) return null
    try {
      const stored = recordOf(JSON.parse(readFileSync(this.#file, 'utf8')))
      const accountId = textOf(stored?.accountId)
      if (!stored || stored.origin !== origin || !accountId) return null

      // Earlier versions kept the tokens in the file.
      const oldToken = textOf(stored.accessToken)
      const session: CloudSession = {
        origin,
        accountId,
        email: textOf(stored.email) ?? '',
        label: textOf(stored.label) ?? '',
        workosUserId: textOf(stored.workosUserId),
        accessToken: oldToken || (this.#accessToken.load() ?? ''),
        refreshToken: (oldToken && textOf(stored.refreshToken)) || (this.#refreshToken.load() ?? ''),
        expiresAtMs: numberOf(stored.expiresAtMs) ?? 0,
      }
      if (!session.accessToken) return null
      if ('accessToken' in stored || 'refreshToken' in stored) this.save(session)
      return session
    } catch (error) {
      report(error, 'load-session')
      return null
    }
  }

  /** Fails when the tokens can't be kept safely. */
  save(session: CloudSession): void {
    // With a spent refresh token the session would be lost; an old access token is soon renewed.
    if (session.refreshToken) this.#refreshToken.save(session.refreshToken)
    else this.#refreshToken.clear()
    this.#accessToken.save(session.accessToken)

    const { origin, accountId, email, label, workosUserId, expiresAtMs } = session
    const account = { origin, accountId, email, label, workosUserId, expiresAtMs }
    try {
      writeFileAtomicSync(this.#file, JSON.stringify(account, null, 2))
    } catch (error) {
      report(error, 'write-auth-metadata')
    }
  }

  clear(): void {
    this.#accessToken.clear()
    this.#refreshToken.clear()
    try {
      rmSync(this.#file, { force: true })
    } catch (error) {
      report(error, 'remove-auth-file')
    }
  }
}

const report = (error: unknown, context: string) => logNonFatalError('desktop/auth', error, context)
