/** Ports of model servers that may run on this computer. They belong to a person, and the program must not find them. */
const modelServers = ['8092', '8093']

/**
 * The internet, for a program that runs in the test's own process: what it asks of an address that is listed here is
 * answered by a peer, of which the list says where it is. Nobody is at any other address.
 */
export function startInternet(peers: Readonly<Record<string, string>>) {
  const { fetch } = globalThis
  const requests: { readonly origin: string; readonly headers: Headers; readonly body: string }[] = []
  const faults: string[] = []

  globalThis.fetch = async (input, init) => {
    const { hostname, origin, port } = new URL(input instanceof Request ? input.url : input)
    if (hostname === '127.0.0.1') {
      if (modelServers.includes(port)) throw new TypeError('fetch failed')
      return fetch(input, init)
    }
    const request = new Request(input, init)
    const { url, headers, method } = request
    // The signal of the new request only follows the given one, and is forgotten with it.
    const signal = init?.signal ?? (input instanceof Request ? input.signal : undefined)
    const body = request.body ? Buffer.from(await request.arrayBuffer()) : undefined
    requests.push({ origin, headers, body: `${body ?? ''}` })
    const address = Object.keys(peers).find((known) => url.startsWith(known))
    if (address) return fetch(peers[address] + url.slice(address.length), { ...init, headers, method, signal, body })
    faults.push(`${method} ${url}`)
    throw new TypeError('fetch failed')
  }

  return {
    requests: requests as readonly (typeof requests)[number][],
    /** Fails when somebody was asked who isn't there. */
    close() {
      globalThis.fetch = fetch
      if (faults.length > 0) throw new Error(`Nobody is there:\n${faults.join('\n')}`)
    },
  }
}
