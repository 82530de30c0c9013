import { expect, test } from 'vitest'
import { resolveQwen4EndpointUrls } from './endpoint-urls.ts'

test.each([
  ['http://127.0.0.1:8093/v1/', 'http://127.0.0.1:8093', '/v1/chat/completions', '/props'],
  ['http://localhost:8093', 'http://localhost:8093', '/v1/chat/completions', '/props'],
  ['http://127.0.0.1/api/v1/chat/completions', 'http://127.0.0.1/api', '/v1/chat/completions', '/props'],
  ['http://127.0.0.1/api', 'http://127.0.0.1/api', '/chat/completions', '/props'],
  ['http://100.64.0.1:8093', 'http://100.64.0.1:8093', '/v1/chat/completions', '/v1/infer/props'],
])('%s', (base, root, chat, props) => {
  const urls = resolveQwen4EndpointUrls(base, { allowRemote: true })
  expect(urls).toMatchObject({ chatCompletionsUrl: root + chat, propsUrl: root + props })
  expect(urls.prefixPrewarmUrl).toBe(`${root}/v1/prefix-prewarm`)
})

test.each([
  [' ', 'non-empty'],
  ['here', 'Invalid Quorlix Qwen4 base URL: here'],
  ['https://localhost:8093', 'only allows http:// loopback URLs (got https:).'],
  ['http://100.64.0.1', 'only allows loopback hosts (127.0.0.1 or localhost), got "100.64.0.1".'],
  ['https://example.org', 'refused disallowed endpoint "https://example.org"'],
])('%j is refused', (base, reason) => {
  expect(() => resolveQwen4EndpointUrls(base, { allowPinnedHttps: true })).toThrow(reason)
})
