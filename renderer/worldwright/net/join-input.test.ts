/*
 * Checks how typed text is sorted into a nearby address, an invite code or null, and which host
 * names count as nearby.
 */
import { expect, it } from 'vitest'
import { isLocalNetworkHost, parseJoinInput } from './join-input.ts'

const lan = (origin: string, more = {}) => ({ kind: 'lan-url', origin, ...more })
const code = (code: string) => ({ kind: 'invite-code', code })

it.each([
  [' 192.168.1.5:8080 ', lan('http://192.168.1.5:8080')],
  ['mars-base.local', lan('http://mars-base.local')],
  ['LOCALHOST:80/j/AB_1', lan('http://localhost', { inviteCode: 'AB_1' })],
  ['wss://play.test/ws/w%2F1', lan('https://play.test', { wsUrl: 'wss://play.test/ws/w%2F1', worldId: 'w/1' })],
  ['https://play.test/j/ABC', code('ABC')],
  ['https://10.0.0.2/j/ABC', lan('https://10.0.0.2', { inviteCode: 'ABC' })],
  ['https://play.test/other', lan('https://play.test')],
  ['Come to play.test/j/ABC now', code('ABC')],
  ['MESAQ58', code('MESAQ58')],
  ['ab', null],
  ['x'.repeat(25), null],
  ['300.1.1.1', null],
  ['', null],
])('reads %j', (typed, parsed) => {
  expect(parseJoinInput(typed)).toEqual(parsed)
})

it('knows which hosts are nearby', () => {
  const near = ['127.0.0.1', '10.1.2.3', '172.16.0.1', '172.31.9.9', '169.254.1.1', '[::1]', 'Printer.local']
  // Two sit just past a range: 172.32 follows the last private group, 31, and 256 exceeds the 255
  // that a group may hold.
  const far = ['172.32.0.1', '8.8.8.8', '192.169.0.1', '10.0.0.256', 'example.org', '']
  expect([near.filter(isLocalNetworkHost), far.filter(isLocalNetworkHost)]).toEqual([near, []])
})
