import { expect, test } from 'vitest'
import { discoverTailnetInferHosts } from './discover-hosts.ts'
import { findHostByTarget } from './find-host.ts'
import { parseHostStatusLines } from './host-status-lines.ts'
import type { RemoteInferHost } from './hosts.ts'
import { parseTailscaleStatus } from './tailscale-status.ts'

const peer = { UserID: 7, Online: true, TailscaleIPs: ['100.64.0.1'], HostName: 'one' }
const status = (...peers: object[]) => JSON.stringify({ Self: { UserID: 7 }, Peer: { ...peers } })

test('only untagged computers of the same owner that are online are trusted', () => {
  const strangers = [
    { ...peer, UserID: 8 },
    { ...peer, Tags: ['tag:server'] },
    { ...peer, Online: false },
    { ...peer, TailscaleIPs: ['10.0.0.1'] },
  ]
  const unnamed = { ...peer, HostName: '', DNSName: 'two.tail.ts.net.' }
  const { peers } = parseTailscaleStatus(status(peer, ...strangers, unnamed))
  expect(peers.map(({ hostName }) => hostName)).toEqual(['one', 'two.tail.ts.net'])
  expect(parseTailscaleStatus(JSON.stringify({ Self: {}, Peer: { peer } })).peers).toEqual([])
  expect(parseTailscaleStatus('logged out').peers).toEqual([])
})

test('hosts come from the tailnet, a fleet and the settings; the best first', async () => {
  const infos: Record<string, object> = {
    'http://100.64.0.1:47110': { enabled: true, state: 'busy', label: 'vantrel-host', backend: 'quorlix-cuda' },
    'http://100.64.0.2:47110': { enabled: false },
    'https://three.tail.ts.net': { enabled: true, state: 'ready', hostId: 'three' },
    'http://100.64.0.9:47110': { enabled: true, state: 'ready', hostId: 'stranger' },
  }
  const hosts = await discoverTailnetInferHosts({
    runTailscaleStatusJson: async () => status(peer, { ...peer, TailscaleIPs: ['100.64.0.2'] }),
    fetchImpl: async (url) => Response.json(infos[new URL(String(url)).origin] ?? {}),
    fleetHosts: [
      {
        id: 'four',
        label: 'Four',
        online: false,
        updatedAtMs: 0,
        capabilities: [
          'tailnet:v1:ipv4=100.64.0.4,inferPort=9',
          'infer:v1:model=m,state=ready,ctx=8192',
          'gpu:A100|80',
        ],
      },
      { id: 'five', online: true, updatedAtMs: 0, capabilities: ['sys:v1:cpus=4'] },
    ],
    manualEndpoints: ['https://three.tail.ts.net', 'https://example.org', 'http://100.64.0.9:47110', '?'].map(
      (url) => ({
        label: '',
        baseUrl: url,
      }),
    ),
  })
  expect(hosts).toMatchObject([
    { hostId: 'three', source: 'manual', inferPort: 443, transportKind: 'tailscale_https', contextTokens: 262_144 },
    { hostId: 'tailscale:one', hostLabel: 'one', state: 'busy', backend: 'cuda' },
    { hostId: 'four', baseUrl: 'http://100.64.0.4:9', contextTokens: 8192, gpuName: 'A100', vramTotalGb: 80 },
  ])
})

test('a target names a host in several ways, or takes the quickest', () => {
  const host = (hostLabel: string, measuredTokPerSec?: number, rttMs?: number, state = 'ready') =>
    ({
      hostId: `id-${hostLabel}`,
      baseUrl: `http://${hostLabel}`,
      hostLabel,
      measuredTokPerSec,
      rttMs,
      state,
      online: true,
    }) as RemoteInferHost
  const hosts = [host('asleep', 99, 1, 'stopped'), host('near', 35, 5), host('quick', 40, 30)]
  const found = ['auto', 'tailnet:NEAR', 'id-near', 'HTTP://near', 'far'].map((name) => findHostByTarget(name, hosts))
  expect(found.map((each) => each?.hostLabel)).toEqual(['quick', 'near', 'near', 'near', undefined])
  expect(findHostByTarget('auto', hosts.slice(0, 1))).toBeNull()
})

test('status lines tell what they can, and nonsense is left out', () => {
  const told = parseHostStatusLines([
    ...['sys:v1:cpus=8.5,activeRuns=3,maxRuns=0,load1m=', 'gpu:|24', 'gpu: RTX |24|x', 'tool: Git', 'tool:git'],
    ...[
      'repo:Web=/srv//a/../web',
      'repo:x=../x',
      'repo:y=/..',
      'tmux:0.1||/srv|1',
      'cli_auth:v1:Claude:anthropic:connected',
    ],
    ...['cli_auth:v1:x:nobody:connected', 'fleet:v1:drain=maybe,daemon=1.2', 7],
  ])
  expect(told).toEqual({
    cpus: 8,
    activeRuns: 3,
    maxRuns: 2,
    spareCapacity: 0,
    daemonVersion: '1.2',
    hasTelemetry: true,
    gpu: { name: 'RTX', vramGb: 24 },
    tools: ['git'],
    localRepos: [{ slug: 'web', path: '/srv/web' }],
    tmuxPanes: [{ target: '0.1', command: 'shell', cwd: '/srv', active: true }],
    cliAuth: [{ cli: 'claude', provider: 'anthropic', status: 'connected' }],
  })
})
