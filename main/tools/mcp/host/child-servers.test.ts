// biome-ignore-all lint/suspicious/noTemplateCurlyInString: this is how references to the environment look
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startTestServices } from '../mcp-services.fixture.ts'

test('an agent gets the servers of its project, without addresses and secrets', async () => {
  const { services, folder } = await startTestServices()
  const { children, host, store } = services
  const add = (name: string, enabled = true) =>
    store.upsertServer({ name, transport: 'http', url: `https://${name}.example/mcp`, enabled }).server
  const [docs, elsewhere] = [add('docs'), add('elsewhere')]
  add('off', false)
  add('known')
  store.setServerEnabledForRepo({ repoRoot: folder, serverId: elsewhere.id, enabled: false })
  const env = { TOKEN: 'secret', TEAM: '${env:TEAM}' }
  store.upsertServer({ name: 'near', transport: 'stdio', command: 'near', args: ['-v'], env })
  writeFileSync(path.join(folder, '.claude.json'), '{"mcpServers":{"Known":{}}}')

  const { baseUrl } = host
  const servers = children.getClaudeSdkMcpServersForWorkspace({ parentSessionId: 's 1' })
  expect(servers).toMatchObject({
    vantrel: { type: 'http', url: `${baseUrl}/mcp/vantrel?delegateDepth=1` },
    'tavik-context': { url: `${baseUrl}/mcp/tavik-context?delegateDepth=1&sessionId=s+1` },
    docs: { url: `${baseUrl}/mcp/up/${docs.id}`, headers: { Authorization: expect.stringMatching(/^Bearer vx_mcp_/) } },
    near: { type: 'stdio', command: 'near', args: ['-v'], env: { TEAM: '${env:TEAM}' } },
  })
  expect(Object.keys(servers)).toHaveLength(4)
  expect(JSON.stringify(servers)).not.toMatch(/secret|docs\.example/)

  const tokenOf = (child: object) => JSON.stringify(children.buildChildMcpServers(child)[0])
  expect(tokenOf({ harness: 'antigravity' })).toBe(tokenOf({ harness: 'antigravity' }))
  expect(tokenOf({ harness: 'antigravity' })).not.toBe(tokenOf({ harness: 'antigravity', repoRoot: '/' }))
  expect(tokenOf({})).toContain('/mcp/vantrel"')

  await host.close()
  expect(children.buildChildMcpServers()).toEqual([])
})
