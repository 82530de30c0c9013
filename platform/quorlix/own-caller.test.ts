/*
 * Feeds a fixed connection table to the parser, so no real connection is needed.
 */
import { expect, test } from 'vitest'
import { callersIn } from './own-caller.ts'

test('a connection belongs to whoever has opened it, as long as it is open', () => {
  const table = `  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout inode
   0: 0100007F:1F9D 00000000:0000 0A 00000000:00000000 00:00000000 00000000  1000        0 11 1 0 100 0 0 10 0
   1: 0100007F:1F9D 0100007F:C001 01 00000000:00000000 00:00000000 00000000  1000        0 12 1 0 20 4 30 10 -1
   2: 0100007F:C001 0100007F:1F9D 01 00000000:00000000 00:00000000 00000000  1001        0 13 1 0 20 4 30 10 -1
   3: 0100007F:C002 0100007F:1F9D 04 00000000:00000000 00:00000000 00000000     0        0 0 1 0 20 4 30 10 -1`
  // 8093 is 1F9D in hex. Row 1 is the same connection seen from the server's end, ports swapped,
  // so its user 1000 stays out.
  expect(callersIn(table, 0xc001, 8093)).toEqual([1001])
  // Row 3 has matching ports, but its state is 04, not 01.
  expect(callersIn(table, 0xc002, 8093)).toEqual([])
})
