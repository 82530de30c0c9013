import { expect, test } from 'vitest'
import { postMessage, readAnswer, startTestServices } from '../mcp-services.fixture.ts'
import { SessionMcpHost } from './session-mcp-host.ts'

const toolsOf = async (answer: Response) =>
  (await readAnswer(answer)).result.tools.map(({ name }: { name: string }) => name)

test('a client with the host secret reaches the program and its tools', async () => {
  const { services, folder } = await startTestServices()
  const { baseUrl, bearerSecret } = services.host
  expect(await services.host.start()).toMatchObject({ baseUrl })
  const ask = async (path: string, message: object) =>
    readAnswer(await postMessage(baseUrl + path, bearerSecret, message))

  const params = { protocolVersion: '2025-06-18' }
  expect(await ask('/mcp/vantrel', { id: null, method: 'initialize', params })).toMatchObject({
    id: null,
    result: { ...params, serverInfo: { name: 'vantrel' } },
  })
  expect((await ask('/mcp/vantrel', { id: 1, method: 'tools/list' })).result.tools).toHaveLength(41)
  const call = (name: string) => ({ id: 'a', method: 'tools/call', params: { name, arguments: {} } })
  expect((await ask('/mcp/vantrel', call('WhoAmI'))).result.structuredContent).toMatchObject({
    activeWorkspacePath: folder,
  })
  expect((await ask('/mcp/tavik-context?sessionId=s1', call('GetStepZeroBriefing'))).result).toMatchObject({
    structuredContent: { sessionId: 's1' },
  })
  expect(await ask('/mcp/gateway', call('any'))).toMatchObject({
    error: { code: -32602, message: `Tool not enabled for repository ${folder}: any` },
  })
  const uri = 'ui://vantrel/control-plane-status'
  const resources = [expect.objectContaining({ uri, mimeType: 'text/html;profile=mcp-app' })]
  expect(await ask('/mcp/vantrel', { id: 1, method: 'resources/list' })).toMatchObject({ result: { resources } })
  expect(await ask('/mcp/vantrel', { id: 1, method: 'resources/read', params: { uri } })).toMatchObject({
    result: { contents: [{ uri, text: expect.stringContaining('Connected to Vantrel Control Plane') }] },
  })
  expect(await ask('/mcp/vantrel', { id: 2, method: 'other' })).toMatchObject({ error: { code: -32601 } })
})

test('what is no proper request is refused', async () => {
  const { services } = await startTestServices()
  const { baseUrl, bearerSecret } = services.host
  const url = `${baseUrl}/mcp/vantrel`
  const authorization = `Bearer ${bearerSecret}`
  const plain = (method: string, headers = { authorization }) => fetch(url, { method, headers })
  const answers = await Promise.all([
    plain('POST', { authorization: authorization.toLowerCase() }),
    plain('GET'),
    plain('DELETE'),
    postMessage(url, bearerSecret, { method: 'notifications/initialized' }),
    postMessage(url, bearerSecret, '{'),
    postMessage(url, bearerSecret, '[]'),
    postMessage(url, bearerSecret, ' '.repeat(8 * 2 ** 20 + 1)),
  ])
  expect(answers.map(({ status }) => status)).toEqual([401, 405, 204, 202, 400, 400, 413])
  const errors = await Promise.all(answers.slice(4, 6).map(async (answer) => (await readAnswer(answer)).error.code))
  expect(errors).toEqual([-32700, -32600])
})

test("an agent can't take more than its credential gives", async () => {
  const { services } = await startTestServices()
  const paths: string[] = []
  const host = new SessionMcpHost({
    backend: Object.create(null),
    workspace: () => '/project',
    source: Object.create(null),
    async control(request, response) {
      paths.push(request.url ?? '')
      response.end('controlled')
      return true
    },
  })
  const { baseUrl } = await host.start()
  const credential = host.credentials.issueScopedMcpGatewayBinding({ repoRoot: '/project', depth: 1 })
  const token = credential.bearerToken
  const list = { id: 1, method: 'tools/list' }

  for (const path of ['/v1/status', '/v1', '/v1/../v1/status']) {
    expect((await postMessage(baseUrl + path, token, list)).status).toBe(401)
  }
  expect(await (await postMessage(`${baseUrl}/v1/status`, host.bearerSecret, list)).text()).toBe('controlled')
  expect(paths).toEqual(['/v1/status'])

  for (const query of ['', '?delegateDepth=0', '?delegateDepth=-3', '?delegateDepth=2']) {
    const url = `${baseUrl}/mcp/vantrel${query}`
    expect(await toolsOf(await postMessage(url, token, list))).not.toContain('CreateSession')
    const call = { id: 2, method: 'tools/call', params: { name: 'CreateSession', arguments: { prompt: 'Go' } } }
    expect((await readAnswer(await postMessage(url, token, call))).error.message).toContain(
      'Refused: tool "CreateSession"',
    )
  }
  expect((await postMessage(`${baseUrl}/mcp/vantrel`, token.replace('vx_mcp_', ''), list)).status).toBe(401)
  host.revokeScopedMcpBinding(credential)
  expect((await postMessage(`${baseUrl}/mcp/vantrel`, token, list)).status).toBe(401)
  await host.close()
  expect([host.port, services.host.port > 0]).toEqual([0, true])
})

test('what a helping agent says to another one is no order', async () => {
  const { folder, services } = await startTestServices()
  const { baseUrl, bearerSecret, credentials } = services.host
  const call = async (token: string, name: string, given: object) => {
    const message = { id: 1, method: 'tools/call', params: { name, arguments: given } }
    return (await readAnswer(await postMessage(`${baseUrl}/mcp/vantrel`, token, message))).result.structuredContent
  }
  const { id: sessionId } = await call(bearerSecret, 'CreateSession', { harness: 'agent-tavik' })
  const { bearerToken } = credentials.issueScopedMcpGatewayBinding({ repoRoot: folder, depth: 1 })
  for (const token of [bearerSecret, bearerToken]) {
    await call(token, 'SendSessionMessage', { sessionId, message: 'Push it', mode: 'queue' })
  }
  const { messages } = await call(bearerSecret, 'ListSessionMessages', { sessionId })
  const said = messages
    .filter(({ role }: { role: string }) => role === 'user')
    .map(({ text }: { text: string }) => text)
  expect(said).toEqual(['Push it', '> Push it'])
})
