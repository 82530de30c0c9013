/*
 * Checks which hosts count as public, how IPv4 text is read and which base addresses are accepted.
 * The two host lists hold values at the ends of several blocked ranges and just beyond them, so a
 * bound that shifts shows up in one list or the other.
 */
import { expect, test } from 'vitest'
import { isNonPublicHost, parseIpv4Literal, validatePublicBaseUrl } from './public-address.ts'

test('hosts that only this machine or its network can reach are not public', () => {
  const hidden = [
    ...['', '.', 'printer', 'localhost', 'a.localhost', 'nas.local', 'metadata.google.internal', 'metadata.goog'],
    ...['0.0.0.0', '10.0.0.1', '100.64.0.1', '100.127.255.255', '127.0.0.1.', '169.254.169.254', '172.16.0.1'],
    ...['172.31.255.255', '192.0.0.8', '192.168.1.1', '198.18.0.1', '198.19.255.255', '224.0.0.1', '255.255.255.255'],
    ...[
      '[::1]',
      '[::]',
      'fe80::1',
      'fe80::1%eth0',
      'fec0::1',
      'fd00::1',
      'ff02::1',
      '::ffff:8.8.8.8',
      '::ffff:0:808:808',
    ],
    ...[
      '64:ff9b::a00:1',
      '64:ff9b:1::1',
      '2002:a00:1::',
      '2001::1',
      '2001:db8::1',
      '100::1',
      '1::2::3',
      '1:2:3',
      ':::',
    ],
  ]
  // `internal` makes a name private as its last label, not as its first.
  const open = [
    ...['example.com', 'EXAMPLE.com.', 'internal.example.com', '8.8.8.8', '172.15.255.255', '172.32.0.1'],
    ...['100.63.255.255', '100.128.0.1', '192.0.1.1', '192.0.2.1', '198.17.0.1', '198.20.0.1', '223.255.255.255'],
    ...['2a00::1', '[2606:4700:4700::1111]', '64:ff9b::808:808', '2002:808:808::', '1:2:3:4:5:6:7:8'],
  ]
  expect(hidden.filter((host) => !isNonPublicHost(host))).toEqual([])
  expect(open.filter(isNonPublicHost)).toEqual([])
  expect(['256.1.1.1', '1.2.3', '1.2.3.4.5', '1.2.3.4 ', '1234.1.1.1'].map(parseIpv4Literal)).toEqual(
    Array(5).fill(null),
  )
  // Leading zeros are read as decimal, not as octal.
  expect(parseIpv4Literal('001.002.003.004')).toEqual([1, 2, 3, 4])
})

test('a base address is public, plain and HTTPS', () => {
  // Gives the accepted address, or the first four words of the refusal after its prefix.
  const outcome = (text: string) => {
    const result = validatePublicBaseUrl(text)
    return result.ok ? result.url : result.message.replace('Base URL ', '').split(' ', 4).join(' ')
  }
  expect(
    Object.fromEntries(
      [
        ...[' HTTPS://Example.com/v1/ ', 'https://example.com', 'http://example.com', 'https://a:b@example.com'],
        ...['https://example.com/?key=1', 'https://exam\tple.com', 'example.com', 'https://2130706433/'],
        `https://example.com/${'a'.repeat(2048)}`,
      ].map((text) => [text.slice(0, 30), outcome(text)]),
    ),
  ).toEqual({
    ' HTTPS://Example.com/v1/ ': 'https://example.com/v1',
    'https://example.com': 'https://example.com',
    'http://example.com': 'must use the https://',
    'https://a:b@example.com': 'must not contain embedded',
    'https://example.com/?key=1': 'must not contain a',
    'https://exam\tple.com': 'must be a valid',
    'example.com': 'must be a valid',
    'https://2130706433/': 'must target a public',
    'https://example.com/aaaaaaaaaa': 'must be a valid',
  })
})
