import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

/** A category of models, as the Driftmark catalogue lists them. */
export interface ModelCategory {
  readonly name: string
  readonly seeders: number
  readonly downloaders: number
  readonly topModels: readonly string[]
}

export interface CataloguePeerOptions {
  readonly categories: readonly ModelCategory[]
  /** Sent instead of the categories. */
  readonly mishap?: () => { readonly status?: number; readonly body?: string } | undefined
}

/** The public part of the Driftmark catalogue: how many share and fetch the models of each category. */
export async function startCataloguePeer({ categories, mishap }: CataloguePeerOptions) {
  const faults: string[] = []
  const server = createServer((request, response) => {
    if (`${request.method} ${request.url}` !== 'GET /api/swarm/categories') {
      faults.push(`${request.method} ${request.url}`)
      return response.writeHead(404).end()
    }
    if (request.headers.accept !== 'application/json') return response.writeHead(406).end()
    const { status = 200, body = JSON.stringify(categories) } = mishap?.() ?? {}
    response.writeHead(status, { 'content-type': 'application/json' }).end(body)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** Fails when something unknown was asked for. */
    async close() {
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      if (faults.length > 0) throw new Error(`The catalogue doesn't know:\n${faults.join('\n')}`)
    },
  }
}
