/*
 * Checks the rules for what a virtual machine may see and reach: hidden files, refused hosts, the
 * heads of proxy requests and the paths inside. Each rule is called directly with plain values, so
 * no machine or proxy has to run.
 */
import { expect, test } from 'vitest'
import { blockedPlace, refuseHost } from './egress-policy.ts'
import { parseProxyRequestHead } from './egress-proxy.ts'
import { mapPathToGuest } from './guest-calls.ts'
import { isHiddenFromGuest } from './hide-rules.ts'

test('files with secrets are hidden, wherever they lie', () => {
  // `.aws/.env.example` is hidden although its name is a visible one, because secret folders are
  // looked at first. Backslashes part folders as well.
  const hidden = [
    ...['.env', '.ENV', 'a/.env.local', '.aws/.env.example', 'deploy/.kube/config', 'server.PEM', 'id_rsa.old'],
    ...['terraform.tfstate.backup', 'sub\\.git\\config', '.ssh'],
  ]
  // `.pem` has nothing before its dot, `id_dsa.` isn't among the secret beginnings, and `./`
  // leaves no name at all.
  const shown = ['.env.example', '.kube/other', '.pem', 'id_dsa.old', 'src/environment.ts', './']
  expect([...hidden, ...shown].filter(isHiddenFromGuest)).toEqual(hidden)
})

test.for([
  ['LOCALHOST.', 'blocked_loopback_or_mdns_hostname'],
  ['[::1]', 'blocked_loopback_ipv6'],
  ['::ffff:7f00:1', 'blocked_loopback_ipv4'], // 127.0.0.1 as addresses are read
  ['::ffff:169.254.169.254', 'blocked_link_local_or_cloud_metadata_ipv4'],
  ['fe80::1', 'blocked_link_local_or_ula_ipv6'],
  ['172.31.0.1', 'blocked_rfc1918_private_ipv4'],
  ['a.bad.org', 'matched_denylist: *.Bad.org'],
  ['bad.org', 'matched_denylist: *.Bad.org'],
  ['elsewhere.org', 'not_in_allowlist'],
  ['notgood.org', 'not_in_allowlist'],
  ['good.org', undefined],
])('%s: %s', ([host, reason]) => {
  // `*.` covers the bare domain too, but not `notgood.org`, which merely ends alike. The reason
  // quotes the pattern trimmed, in its own case.
  expect(refuseHost(host!, { allowedDomains: [' ', '*.good.org'], deniedDomains: [' *.Bad.org'] })).toBe(reason)
})

test('a private network may be allowed, but not the credentials of a cloud machine', () => {
  const places = ['10.0.0.5', '::1', 'nas.local', '169.254.169.254', 'metadata.google.internal', '8.8.8.8']
  const refused = places.filter((place) => blockedPlace(place, { allowPrivateNetwork: true }))
  expect(refused).toEqual(['169.254.169.254', 'metadata.google.internal'])
})

test('reads what a proxy is asked for', () => {
  const read = (...lines: string[]) => parseProxyRequestHead(lines.join('\r\n'))
  expect(read('CONNECT example.org HTTP/1.1')).toEqual({ host: 'example.org', port: 443 })
  expect(read('CONNECT [::1]:80 HTTP/1.1')).toEqual({ host: '::1', port: 80 })
  // The whole address becomes a path, the method is put in capitals, and `Connection: close` takes
  // the place of the proxy's own header.
  expect(read('get http://a.org:8080/x?y=1 HTTP/1.1', 'Host: a.org', 'Proxy-Connection: keep-alive')).toEqual({
    host: 'a.org',
    port: 8080,
    forward: 'GET /x?y=1 HTTP/1.1\r\nHost: a.org\r\nConnection: close\r\n\r\n',
  })
  expect(read('GET /x HTTP/1.1', 'host: a.org:81')).toMatchObject({ host: 'a.org', port: 81 })
  expect([read('GET /x HTTP/1.1'), read('GET /x'), read('')]).toEqual([undefined, undefined, undefined])
})

test('paths lead to the same file in the machine, or nowhere', () => {
  const inGuest = (given: string) => mapPathToGuest(given, '/home/me/app')
  // Relative paths, paths of this computer and paths of the machine are all taken;
  // `/workspace/b/..` comes down to `/workspace`.
  expect(['src/a.txt', '/home/me/app/src/a.txt', '.', '/workspace/b/..'].map(inGuest)).toEqual([
    ...['/workspace/src/a.txt', '/workspace/src/a.txt', '/workspace', '/workspace'],
  ])
  expect(() => inGuest('../x')).toThrow('escapes mounted workspace "/home/me/app"')
  expect(() => inGuest('/workspace/../etc')).toThrow('escapes guest mount "/workspace"')
})
