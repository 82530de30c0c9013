/** What a magnet link tells of a torrent. */
export interface Magnet {
  /** Info-hashes in hex, empty when not known. */
  readonly btih: string
  readonly btmh: string
  readonly trackers: readonly string[]
  readonly webSeeds: readonly string[]
  /** Addresses of peers, as `host:port`. */
  readonly peers: readonly string[]
}

export function readMagnet(link: string): Magnet {
  const parameters = new URLSearchParams(link.replace(/^magnet:\?/i, ''))
  const all = (name: string) =>
    [...parameters].filter(([key]) => key.replace(/\.\d+$/, '') === name).map(([, value]) => value)
  const topics = all('xt')
  const magnet = {
    btih: topics.map(readBtih).find(Boolean) ?? '',
    btmh: topics.map((topic) => /^urn:btmh:1220([0-9a-f]{64})$/i.exec(topic)?.[1]?.toLowerCase()).find(Boolean) ?? '',
    trackers: all('tr'),
    // What lies in a folder only the torrent tells. The address itself would bring a list of files.
    webSeeds: all('ws').filter((url) => /^https?:.*[^/]$/i.test(url)),
    peers: all('x.pe'),
  }
  if (!magnet.btih && !magnet.btmh) throw new Error('The magnet link names no torrent.')
  return magnet
}

function readBtih(topic: string): string | undefined {
  const value = /^urn:btih:([0-9a-f]{40}|[a-z2-7]{32})$/i.exec(topic)?.[1]?.toLowerCase()
  return value?.length === 32 ? base32ToHex(value) : value
}

/** Old links write the hash with 32 letters and digits. */
function base32ToHex(text: string): string {
  let bits = 0n
  for (const letter of text) bits = (bits << 5n) | BigInt('abcdefghijklmnopqrstuvwxyz234567'.indexOf(letter))
  return bits.toString(16).padStart(40, '0')
}
