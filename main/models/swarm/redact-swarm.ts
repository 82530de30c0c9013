import { DRIFTMARK_KEY_PREFIX } from '#shared/contracts/swarm-summary.ts'

/** Addresses of trackers can hold a key of their owner. It is hidden before such a text is stored, shown or handed on. */

const key = new RegExp(`\\b${DRIFTMARK_KEY_PREFIX}[\\w-]+`, 'g')
const anyKey = new RegExp(`${DRIFTMARK_KEY_PREFIX}[\\w.~+<=>-]+`, 'gi')

/** Hides keys in what the download helper writes. */
export const redactTrackerCredentials = (text = ''): string =>
  text
    .replace(key, `${DRIFTMARK_KEY_PREFIX}<redacted>`)
    .replace(/(https?:\/\/[^/\s]*:6970)\/[^/\s]+\/(announce|scrape)/gi, '$1/<redacted>/$2')
    .replace(/([a-z][\w+.-]{0,30}:\/\/)[^/\s@]+@/gi, '$1')

/**
 * A magnet link as it is shown and copied. Of trackers and mirrors only those stay whose address can't hold a secret: a host,
 * a port and `announce`.
 */
export function redactMagnet(magnet: string): string {
  const [start = '', ...parts] = magnet.split(/[?&]/)
  const shown = parts.filter((part) => {
    const [, address] = /^(?:tr|ws|as|xs)(?:\.\d+)?=(.*)$/i.exec(part) ?? []
    return address === undefined || isPlainAddress(address)
  })
  return parts.length > 0 ? `${start}?${shown.join('&')}` : magnet
}

function isPlainAddress(encoded: string): boolean {
  const [address = ''] = new URLSearchParams(`=${encoded}`).values()
  return /^[a-z]+:\/\/(?:[\w.-]+|\[[\da-f:.]+\])(?::\d+)?(?:\/(?:announce)?)?$/i.test(address)
}

/** The same for readers outside the program, also within magnet links. A second time changes nothing. */
export const redactTrackerUrlsInText = (text = ''): string =>
  redactTrackerCredentials(text)
    .replace(
      /(%3A6970%2F)(?!%3Credacted%3E|<redacted>)(?:[^%\s"'&]|%(?!2F|26|3F|23))+(%2F(?:announce|scrape))?/gi,
      '$1<redacted>$2',
    )
    .replace(/(:6970\/)(?!<redacted>(?:[/\s"'&?#]|$))[^/\s"'&?#]+(\/(?:announce|scrape))?/gi, '$1<redacted>$2')
    .replace(anyKey, '<redacted>')
