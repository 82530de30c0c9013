import { expect, test } from 'vitest'
import { classifyInferenceEndpoint } from './endpoint-class.ts'

const tunnel = `https://${'0123456789abcdef'.repeat(2)}.vx-tunnel.invalid`

test.each([
  ['http://localhost:8093/v1', 'loopback'],
  ['https://127.0.0.1', 'deny'],
  ['http://[::1]', 'deny'],
  ['http://100.64.0.1:8093', 'tailnet_direct'],
  ['http://100.127.255.254', 'tailnet_direct'],
  ['http://100.128.0.1', 'deny'],
  ['http://[fd7a:115c:a1e0::1]', 'tailnet_direct'],
  ['https://studio.tail1234.ts.net', 'tailnet_https'],
  ['http://studio.tail1234.ts.net', 'deny'],
  ['https://gpu.vendor.com', 'direct_https_pinned'],
  ['https://user:word@gpu.vendor.com', 'deny'],
  ['https://api.corp.internal', 'deny'],
  ['https://93.184.216.34', 'deny'],
  [tunnel, 'e2ee_tunnel'],
  [tunnel.replace('0', ''), 'deny'],
  ['nowhere', 'deny'],
])('%s is %s', (url, expected) => {
  expect(classifyInferenceEndpoint(url, { allowE2eeTunnel: true, allowPinnedHttps: true })).toBe(expected)
  const always = ['loopback', 'tailnet_direct', 'tailnet_https']
  expect(classifyInferenceEndpoint(url)).toBe(always.includes(expected) ? expected : 'deny')
})
