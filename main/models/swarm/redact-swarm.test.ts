import { expect, test } from 'vitest'
import { redactTrackerCredentials, redactTrackerUrlsInText } from './redact-swarm.ts'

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
