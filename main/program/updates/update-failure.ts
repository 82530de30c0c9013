/**
 * Turns whatever an update check threw into one short line for the person, and tells a missing
 * feed apart from a real failure.
 */
const longestMessage = 96

export interface UpdateFailure {
  /** Nothing was published where this build looks. That is no fault. */
  missingFeed: boolean
  /** For the person. */
  message: string
}

export function classifyUpdateError(failure: unknown): UpdateFailure {
  const text = (failure instanceof Error ? failure.message : String(failure)).replaceAll('\r', '')
  const [firstLine = ''] = text.split('\n')
  // A bare 404 counts in the first line alone, since further down it may be a position in a stack
  // trace.
  if (/\bCannot find channel\b/i.test(text) || /HttpError:\s*404/.test(text) || /\b404\b/.test(firstLine)) {
    return { missingFeed: true, message: 'No update published for this channel yet.' }
  }
  return { missingFeed: false, message: unreachable.test(text) ? 'Unable to reach update server.' : shorten(firstLine) }
}

const unreachable = new RegExp(
  `\\b(${[
    ...['ENOTFOUND', 'ECONNREFUSED', 'ETIMEDOUT', 'EAI_AGAIN'],
    ...['ERR_INTERNET_DISCONNECTED', 'ERR_NAME_NOT_RESOLVED', 'ERR_CONNECTION_REFUSED'],
  ].join('|')})\\b`,
  'i',
)

/** Without addresses, headers and the place in the code. */
function shorten(line: string): string {
  // Headers and the code position go first, as they run to the end of the line; the gaps left by
  // addresses are closed after that.
  const message = line
    .replace(/\s*Headers:.*$/i, '')
    .replace(/\sat\s.*$/, '')
    .replace(/https?:\/\/\S*/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  // 93 characters and three dots make 96.
  if (message.length > longestMessage) return `${message.slice(0, longestMessage - 3).trimEnd()}...`
  return message || 'Update check failed.'
}
