import { expect, test } from 'vitest'
import { redactMagnet, redactTrackerCredentials, redactTrackerUrlsInText } from './redact-swarm.ts'

test.each([
  ['http://tracker.org:6970/5ecr3t/announce failed', 'http://tracker.org:6970/<redacted>/announce failed'],
  [
    'magnet:?tr=http%3A%2F%2Ft.org%3A6970%2F5ecr3t%2Fannounce&dn=a',
    'magnet:?tr=http%3A%2F%2Ft.org%3A6970%2F<redacted>%2Fannounce&dn=a',
  ],
  ['udp://me:5ecr3t@t.org:80/announce', 'udp://t.org:80/announce'],
  ['key dmct_5ecr3t refused', 'key <redacted> refused'],
  ['http://t.org:80/announce', 'http://t.org:80/announce'],
])('%s', (text, shown) => {
  expect(redactTrackerUrlsInText(text)).toBe(shown)
  expect(redactTrackerUrlsInText(shown)).toBe(shown)
  expect(redactTrackerUrlsInText(redactTrackerCredentials(text))).toBe(shown)
})

test('a magnet link that is shown keeps only addresses that hold no secret', () => {
  const plain = ['http://t.org/announce', 'udp://t.org:80/announce', 'udp://[::1]:80', 'https://t.org/']
  const secret = [
    'http://t.org:6970/5ecr3t/announce',
    'udp://me:5ecr3t@t.org:80/announce',
    'http://t.org/announce?key=5ecr3t',
    'https://5ecr3t.org/models/small.gguf',
  ]
  const link = (addresses: readonly string[]) =>
    `magnet:?xt=urn:btih:aa${addresses.map((address, index) => `&${index % 2 ? 'tr' : 'ws.1'}=${encodeURIComponent(address)}`).join('')}&dn=a%20b`
  expect(redactMagnet(link([...plain, ...secret]))).toBe(link(plain))
  expect(redactMagnet(`magnet:?tr=${secret[0]}&tr=${plain[0]}`)).toBe(`magnet:?tr=${plain[0]}`)
  expect(redactMagnet('')).toBe('')
})
