/*
 * Tries both table readers on fixed text, then asks the real system about a port that this process
 * opens and closes again.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { createServer } from 'node:net'
import { expect, test } from 'vitest'
import { isOwnListener, listenersIn, listeningProcessesIn } from './listener-owner.ts'

test("a port that another user listens at isn't ours", async () => {
  // 8093 is `1F9D` in hexadecimal. Only the first row has the listening state `0A`; the second is
  // an open connection of user 1000 and must not count.
  const table = `  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout inode
   0: 0100007F:1F9D 00000000:0000 0A 00000000:00000000 00:00000000 00000000  1001        0 4711 1 0 100 0 0 10 0
   1: 0100007F:1F9D 0100007F:D431 01 00000000:00000000 00:00000000 00000000  1000        0 4712 1 0 100 0 0 10 0`
  expect(listenersIn(table, 8093)).toEqual([1001])
  expect(listenersIn(table, 8094)).toEqual([])

  // The state words are in German because the reader goes by the remote address instead. Port
  // 18093 must not match, which the colon before the number ensures.
  const onWindows = `
Aktive Verbindungen

  Proto  Lokale Adresse         Remoteadresse          Status           PID
  TCP    127.0.0.1:8093         0.0.0.0:0              ABHÖREN         4711
  TCP    127.0.0.1:8093         127.0.0.1:50112        HERGESTELLT     4711
  TCP    [::1]:8093             [::]:0                 ABHÖREN         4712
  TCP    127.0.0.1:18093        0.0.0.0:0              ABHÖREN         4713\r`
  expect(listeningProcessesIn(onWindows, 8093)).toEqual(['4711', '4712'])

  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  expect(await isOwnListener(port)).toBe(true)
  server.close()
  await once(server, 'close')
  // Without a listener there is no owner to compare, and that counts as no.
  expect(await isOwnListener(port)).toBe(false)
})
