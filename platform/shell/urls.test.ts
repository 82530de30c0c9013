/*
 * Checks that the two address translations undo each other, leave foreign addresses alone, and
 * carry over into policies.
 */
import { expect, test } from 'vitest'
import { toAppUrl, toBrowserPolicy, toBrowserUrl } from './urls.ts'

test.each([
  ['vantrel://app', 'https://app.vantrel.localhost'],
  ['vantrel://app/index.html?mode=a#b', 'https://app.vantrel.localhost/index.html?mode=a#b'],
  ['vx-artifact://preview/7?v=2', 'https://preview.vx-artifact.localhost/7?v=2'],
])('%s stands on its own secure origin', (app, browser) => {
  expect(toBrowserUrl(app)).toBe(browser)
  expect(toAppUrl(browser)).toBe(app)
})

// Near misses: a web scheme with ours further on, a host that goes on after `.localhost`, a port
// other than 443, a user before the host.
test.each([
  'https://example.com/vantrel://app',
  'http://localhost:5173/',
  'http://127.0.0.1:80/',
  'ws://localhost/x',
  'about:blank',
  'https://app.vantrel.localhost.example.com/',
  'https://app.vantrel.localhost:8443/',
  'https://user@app.vantrel.localhost/',
])('%s is not ours', (url) => {
  expect(toBrowserUrl(url)).toBe(url)
  expect(toAppUrl(url)).toBe(url)
})

// The doubled space survives, since only the text between separators is replaced. `vantrel:` names
// no host and so becomes a wildcard.
test('a policy keeps everything but the sources of our schemes', () => {
  expect(
    toBrowserPolicy(
      "default-src 'self'; frame-src 'self'  blob: data: vx-artifact://preview vx-mcp-app://panel;connect-src ws://localhost:* vantrel:",
    ),
  ).toBe(
    "default-src 'self'; frame-src 'self'  blob: data: https://preview.vx-artifact.localhost https://panel.vx-mcp-app.localhost;connect-src ws://localhost:* https://*.vantrel.localhost",
  )
})
