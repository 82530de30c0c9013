import { expect, test } from 'vitest'
import { mcpInvokes } from './mcp-invokes.ts'
import { startTestServices } from './mcp-services.fixture.ts'

test('a tool server starts from the home folder, and leaves the one of its name alone', async () => {
  const { folder, services } = await startTestServices()
  const { mcpUpsertServer } = mcpInvokes(() => ({
    open: async () => services,
    activeFolder: () => folder,
    email: () => null,
  }))
  const server = { name: 'harvest', transport: 'stdio', command: '~/bin/run', args: ['~/a.js', '~', 'b~/c'] }
  expect(await mcpUpsertServer!({ ...server, id: 'mcp_1' })).toMatchObject({
    server: { command: `${folder}/bin/run`, args: [`${folder}/a.js`, folder, 'b~/c'] },
  })
  await expect(mcpUpsertServer!({ ...server, id: 'mcp_2' })).rejects.toThrow('already a server named "harvest"')
})
