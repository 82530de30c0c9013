import { type JsonRecord, parseRecord, trimmedTextOf } from '#shared/json/fields.ts'

/** An answer of the cloud. `json` is null when it isn't a record. */
export interface CloudAnswer {
  readonly status: number
  readonly json: JsonRecord | null
}

/** Asks the cloud for the page's workspace. Null when no answer came. */
export type RequestJson = (method: string, path: string, body?: object) => Promise<CloudAnswer | null>

/** The page's own origin is the cloud. */
export const requestOwnOrigin =
  (ask: typeof fetch): RequestJson =>
  async (method, path, body) => {
    try {
      const response = await ask(path, {
        method,
        credentials: 'include',
        headers: { accept: 'application/json', ...(body && { 'content-type': 'application/json' }) },
        body: body && JSON.stringify(body),
      })
      return { status: response.status, json: parseRecord(await response.text()) ?? null }
    } catch {
      return null
    }
  }

export const isGood = (answer: CloudAnswer | null): answer is CloudAnswer =>
  answer !== null && answer.status >= 200 && answer.status < 300

/** What a good answer tells; undefined after a failed call. */
export const toldBy = (answer: CloudAnswer | null): JsonRecord | undefined =>
  isGood(answer) ? (answer.json ?? {}) : undefined

const reasons: Readonly<Record<number, string>> = {
  401: 'Log in to Vantrel to access your Cloud workspace.',
  404: 'Start or select a Cloud conversation to inspect its workspace.',
  503: 'No Cloud sandbox or connected Desktop host is attached to this session yet.',
}

/** Why a call has failed, for people. */
export function cloudErrorMessage(answer: CloudAnswer | null, fallback: string): string {
  if (!answer) return fallback
  const told = trimmedTextOf(answer.json?.error ?? answer.json?.message)
  return told ?? reasons[answer.status] ?? `${fallback} (HTTP ${answer.status})`
}
