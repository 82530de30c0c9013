import { createServer } from 'node:http'

const usualPort = 8093

/**
 * Every program looks for a model server at one usual port, also those of other tests. While this holds it, a server that a
 * test starts takes another one, and nobody finds it by accident. Several tests may hold it at once.
 */
export async function holdUsualPort() {
  const server = createServer((_, response) => response.writeHead(404).end())
  const listen = () => server.listen(usualPort, '127.0.0.1')
  let retry: NodeJS.Timeout | undefined
  // Another test has it: it will be free again when that one has ended.
  server.on('error', () => {
    retry = setTimeout(listen, 50)
  })
  await new Promise((held) => server.once('listening', held).once('error', held) && listen())
  return {
    close() {
      clearTimeout(retry)
      server.close()
    },
  }
}
