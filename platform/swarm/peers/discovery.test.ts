import { randomBytes } from 'node:crypto'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import bencode from 'bencode'
import DHT from 'bittorrent-dht'
import { expect, test } from 'vitest'
import { Discovery } from './discovery.ts'
import { announce } from './trackers.ts'

const infoHash = randomBytes(20)
/**
 * `left` is more than 32 bits can hold, so a number cut short on its way into the request would
 * show.
 */
const announcement = { infoHash, peerId: randomBytes(20), port: 6881, uploaded: 1, downloaded: 2, left: 36_000_000_000 }

test('an HTTP tracker tells of peers, or why not', async () => {
  // Six bytes a peer: four of address, two of port, high byte first, so 0x1a 0xe1 is 26 * 256 +
  // 225 = 6881. The second peer has port 0 and must be missing from the result.
  const peers = Buffer.from([127, 0, 0, 1, 0x1a, 0xe1, 10, 0, 0, 2, 0, 0])
  const peers6 = Buffer.concat([Buffer.alloc(15), Buffer.from([1, 0x1a, 0xe1])])
  const asked: string[] = []
  const server = createServer((request, response) => {
    asked.push(request.url!)
    const answer = { interval: 900, complete: 3, incomplete: 4, peers, peers6 }
    response.end(bencode.encode(request.url!.startsWith('/full') ? { 'failure reason': 'Too many' } : answer))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  expect(await announce(`${origin}/announce?key=1`, { ...announcement, event: 'started' })).toEqual({
    peers: ['127.0.0.1:6881', '[0000:0000:0000:0000:0000:0000:0000:0001]:6881'],
    seeders: 3,
    leechers: 4,
    completed: 0,
    intervalSec: 900,
  })
  // Each byte is escaped, even one that is a plain letter, so 20 bytes become 60 characters.
  const hash = infoHash.toString('hex').replace(/../g, '%$&')
  expect(asked[0]).toMatch(new RegExp(`^/announce\\?key=1&info_hash=${hash}&.*left=36000000000.*event=started$`))
  await expect(announce(`${origin}/full`, announcement)).rejects.toThrow('Too many')
  server.close()
})

test('a UDP tracker is greeted before it tells of peers', async () => {
  const tracker = createSocket('udp4')
  tracker.on('message', (message, { port }) => {
    const isGreeting = message.length === 16
    const answer = Buffer.alloc(isGreeting ? 16 : 26)
    answer.writeUInt32BE(isGreeting ? 0 : 1, 0)
    // The transaction id, bytes 12 to 15 of the request, has to come back at byte 4 of the answer.
    message.copy(answer, 4, 12, 16)
    if (isGreeting) answer.write('12345678', 8)
    else if (message.toString('latin1', 0, 8) === '12345678' && message.subarray(16, 36).equals(infoHash)) {
      // Here leechers come before seeders: 900 goes to byte 8, 4 to byte 12 and 3 to byte 16.
      for (const [at, value] of [900, 4, 3].entries()) answer.writeUInt32BE(value, 8 + 4 * at)
      Buffer.from([127, 0, 0, 1, 0x1a, 0xe1]).copy(answer, 20)
    }
    tracker.send(answer, port)
  })
  tracker.bind(0, '127.0.0.1')
  await once(tracker, 'listening')
  expect(await announce(`udp://127.0.0.1:${tracker.address().port}`, announcement)).toEqual({
    peers: ['127.0.0.1:6881'],
    seeders: 3,
    leechers: 4,
    completed: 0,
    intervalSec: 900,
  })
  tracker.close()
})

test('two computers find each other by the distributed table, whatever others send there', async () => {
  const meetingPoint = new DHT({ bootstrap: false })
  await new Promise<void>((done) => meetingPoint.listen(0, '127.0.0.1', done))
  const dhtNodes = [`127.0.0.1:${meetingPoint.address().port}`]
  const open = (port: number) =>
    new Discovery({ port, host: '127.0.0.1', peerId: `${port}`, dht: true, lsd: false, dhtNodes })
  const [seed, seeker] = [open(42_101), open(42_102)]
  // The seed must know the meeting point before it announces, or there would be nobody to tell.
  await expect.poll(() => seed.record().dhtNodes).toBeGreaterThan(0)
  const stranger = createSocket('udp4')
  // A string of negative length, a dictionary where a type is due, and a number for a hash.
  for (const message of ['l-3:', 'd1:yd8:toStringi1eee', 'd1:ad9:info_hashi5ee1:q9:get_peers1:t2:aa1:y1:qe']) {
    stranger.send(message, 42_101, '127.0.0.1')
  }
  seed.find(infoHash, false, true)
  const found = once(seeker, 'peer')
  // A lookup may come before the seed's announcement has arrived, so it is repeated until a peer
  // turns up.
  const asking = setInterval(() => seeker.find(infoHash, true, false), 200)
  expect(await found).toEqual(['127.0.0.1:42101', infoHash.toString('hex'), false])
  clearInterval(asking)
  stranger.close()
  seed.close()
  seeker.close()
  meetingPoint.destroy()
})
