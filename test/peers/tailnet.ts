import { createHash, createHmac, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import net, { type AddressInfo, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type ChatModelOptions, startChatModelPeer } from './chat-model.ts'
import { createWorkspaceService } from './workspace-service.ts'

/**
 * Another computer of the person's own, in their tailnet: it runs a scripted model and serves its folders.
 *
 *     const lab = await startTailnetPeer({ answers: [['Hello from the lab.']] })
 *     process.env.PATH = lab.programs   // where `tailscale` is, which names it
 */
export interface TailnetPeerOptions extends ChatModelOptions {
  readonly label?: string
  readonly address?: string
  /** The address exists here: a network namespace has it. Without this, connections of this process find their way. */
  readonly isReal?: boolean
}

const ports = { infer: 47_110, workspace: 47_109 }
const owner = 7

export async function startTailnetPeer(options: TailnetPeerOptions = {}) {
  const { address = '100.100.0.1', isReal = false, label = 'lab', ...script } = options
  const model = await startChatModelPeer(script)
  const hostId = `host-${label}`
  /** What the workspace service was asked. */
  const workspaceRequests: Parameters<typeof createWorkspaceService>[0]['requests'] = []
  const host = { hostId, label, epoch: 1, grantSecretHex: randomBytes(32).toString('hex') }
  const asked: string[] = []
  let isBusy = false

  const connections = new Set<net.Socket>()
  const infer = createServer((request, response) => void answer(request, response))
  const workspace = createWorkspaceService({ host, isBusy: () => isBusy, requests: workspaceRequests })
  workspace.on('connection', (socket) => connections.add(socket))
  await listen(infer, ports.infer)
  await listen(workspace, ports.workspace)

  const programs = await mkdtemp(path.join(tmpdir(), 'vantrel-tailnet-'))
  const tailnet = {
    BackendState: 'Running',
    Self: { UserID: owner, TailscaleIPs: ['100.100.0.9'] },
    Peer: { key: { UserID: owner, HostName: `${label}-pc`, OS: 'linux', Online: true, TailscaleIPs: [address] } },
  }
  const program = path.join(programs, 'tailscale')
  await writeFile(program, `#!/bin/sh\necho '${JSON.stringify(tailnet)}'\n`)
  await chmod(program, 0o755)

  async function listen(server: Server, port: number) {
    server.listen(isReal ? port : 0, isReal ? address : '127.0.0.1')
    await once(server, 'listening')
    if (!isReal) leadHere(`${address}:${port}`, (server.address() as AddressInfo).port)
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const body = Buffer.concat(await request.toArray())
    const route = `${request.method} ${request.url}`
    asked.push(route)
    const say = (status: number, reply: object) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(reply))
    if (route === 'GET /v1/infer/info') {
      const models = [{ id: 'qwen4', contextTokens: 32_768, visionReady: true, measuredTokPerSec: 40 }]
      return say(200, { enabled: true, state: 'ready', backend: 'cuda', gpuName: 'RTX 4090', hostId, label, models })
    }
    if (route === 'POST /v1/infer/grant') return say(200, { ok: true, ...host, grantId: `grant-${host.epoch}` })
    const refusal = refuse(request, body)
    if (refusal) return say(403, { error: { message: refusal } })
    if (route === 'POST /v1/infer/cancel') return say(200, { cancelled: true })
    if (route === 'GET /v1/infer/props') return say(200, { model: 'qwen4' })
    if (route !== 'POST /v1/chat/completions') return say(404, {})

    const hungUp = new AbortController()
    response.once('close', () => hungUp.abort())
    const headers = { 'content-type': 'application/json' }
    const answered = await fetch(`${model.url}/chat/completions`, {
      method: 'POST',
      headers,
      body,
      signal: hungUp.signal,
    })
    response.writeHead(answered.status, Object.fromEntries(answered.headers))
    for await (const chunk of answered.body ?? []) response.write(chunk)
    response.end()
  }

  /** Why a request isn't taken: it comes from a stranger, or of a time before this host was started anew. */
  function refuse({ headers, method, url }: IncomingMessage, body: Buffer): string | undefined {
    const { 'x-vx-grant-epoch': epoch, 'x-vx-request-id': id, 'x-vx-timestamp-ms': time } = headers
    const hash = createHash('sha256').update(body).digest('hex')
    const key = Buffer.from(host.grantSecretHex, 'hex')
    const signature = createHmac('sha256', key).update([method, url, time, id, hash].join('\n')).digest('hex')
    if (epoch !== `${host.epoch}`) return 'stale_epoch'
    return headers['x-vx-signature'] === signature ? undefined : 'bad_signature'
  }

  return {
    /** Has a `tailscale` that says what `tailnetStatus` says at first. */
    programs,
    tailnetStatus: async () => JSON.stringify(tailnet),
    /** The person leaves the tailnet. Whoever answers here from now on is a stranger who has got the same address. */
    becomeStranger() {
      tailnet.BackendState = 'Stopped'
    },
    model,
    asked: asked as readonly string[],
    workspaceRequests,
    /** From now on its commands take too long. */
    beBusy() {
      isBusy = true
    },
    /** It no longer knows whom it gave a grant. */
    forgetGrants() {
      host.epoch++
      host.grantSecretHex = randomBytes(32).toString('hex')
    },
    /** To the workspace service. */
    cutConnections() {
      for (const socket of connections) socket.destroy()
      connections.clear()
    },
    /** As when somebody switches it off. */
    switchOff() {
      this.cutConnections()
      infer.close()
      infer.closeAllConnections()
      workspace.close()
    },
    async close() {
      this.switchOff()
      await model.close()
      await rm(programs, { recursive: true })
    },
  }
}

const waysHere = new Map<string, number>()
const connect = net.connect

/** From now on this process reaches a port of a foreign address on this computer. */
function leadHere(address: string, port: number): void {
  waysHere.set(address, port)
  net.connect = ((options: net.TcpNetConnectOpts, ...others: []) => {
    const way = waysHere.get(`${options.host}:${options.port}`)
    return connect(way ? { ...options, host: '127.0.0.1', port: way } : options, ...others)
  }) as typeof net.connect
  syncBuiltinESMExports()
}
