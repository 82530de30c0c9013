import { expect, test } from 'vitest'
import { redactMessageSecrets, redactSecretsInText } from './redact-egress.ts'

const key = '-----BEGIN RSA PRIVATE KEY-----\nMIIEowIBAAKCAQEA\\nabc=='

test.each([
  [`a ${key}\n-----END RSA PRIVATE KEY----- b`, 'a [REDACTED_PEM_KEY] b', 1],
  [key, '[REDACTED_PEM_KEY]', 1],
  ['postgres://me:s3cret@db.corp/main', 'postgres://[REDACTED]@db.corp/main', 1],
  ['Authorization: Bearer abc.def', 'Authorization: [REDACTED]', 1],
  ['[REDACTED] and ghp_0123456789abcdef', '[REDACTED] and [REDACTED]', 2],
  ['AKIAABCDEFGHIJKLMNOP', '[REDACTED_AWS_KEY]', 1],
  ['XAKIAABCDEFGHIJKLMNOP', 'XAKIAABCDEFGHIJKLMNOP', 0],
  ['DB_PASSWORD=hunter2;x', 'DB_PASSWORD=[REDACTED];x', 1],
  ['EMPTY_TOKEN=\nDB_PASSWORD=a', 'EMPTY_TOKEN=\nDB_PASSWORD=[REDACTED]', 1],
  [`password = "hunter2", secret='a b'`, `password = "[REDACTED]", secret='a b'`, 1],
  ['api_key = abc # mine\ncookie = d', 'api_key = [REDACTED] # mine\ncookie = [REDACTED]', 2],
  ['const token = await sign(user)', 'const token = await sign(user)', 0],
  ['f(token=read(a, b)); <A token={b}/>', 'f(token=read(a, b)); <A token={b}/>', 0],
  ['if (token === null) token = null; const secret => {', 'if (token === null) token = null; const secret => {', 0],
  ['AWS_SECRET_KEY: "abcdef123"', 'AWS_SECRET_KEY: "[REDACTED]"', 1],
  ['{"apiKey":"a\\"b","name":"x"}', '{"apiKey":"[REDACTED]","name":"x"}', 1],
  ['id-eyJhbGciOi.eyJzdWIi.c2ln-x y', 'id-[REDACTED] y', 1],
  ['hf_with-a-1 and re_a-long-B-name', '[REDACTED] and [REDACTED]', 2],
  ['http://tracker:6970/a1b2c3d4/announce', 'http://tracker:6970/[REDACTED_PASSKEY]/announce', 1],
  ['hf_config and re_exported_names', 'hf_config and re_exported_names', 0],
])('%j', (text, redacted, redactedCount) => {
  expect(redactSecretsInText(text)).toEqual({ value: redacted, redactedCount })
})

test.each(['eyJa-', 'hf_a-', 're_a-', 'redis://a:', '-----BEGIN A PRIVATE KEY-----'])(
  'a long text of nothing but %s holds nobody up',
  (beginning) => {
    const start = performance.now()
    redactSecretsInText(`${beginning.repeat(500_000 / beginning.length)}!`)
    expect(performance.now() - start).toBeLessThan(2000)
  },
)

test('messages lose only what was said', async () => {
  const messages = [
    {
      role: 'user',
      content: [
        { type: 'text', text: 'token=abc' },
        { type: 'text', text: 'hi' },
      ],
    },
    { role: 'tool', tool_call_id: 'token=abc', content: 'fine' },
    {
      role: 'user',
      content: [{ type: 'image_url', image_url: { url: `data:image/png;base64,AIza${'a'.repeat(35)}=` } }],
    },
    {
      tool_calls: [{ function: { name: 'write', arguments: JSON.stringify({ text: 'token="abc"\n', secret: 'd' }) } }],
    },
  ]
  const { value, redactedCount } = await redactMessageSecrets(messages)
  expect(redactedCount).toBe(3)
  expect(value[0]).toEqual({
    role: 'user',
    content: [
      { type: 'text', text: 'token=[REDACTED]' },
      { type: 'text', text: 'hi' },
    ],
  })
  expect(value.slice(1, 3)).toEqual(messages.slice(1, 3))
  expect(value[3]).toEqual({
    tool_calls: [
      { function: { name: 'write', arguments: '{"text":"token=\\"[REDACTED]\\"\\n","secret":"[REDACTED]"}' } },
    ],
  })
})
