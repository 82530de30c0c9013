import { createInterface } from 'node:readline'

/**
 * A local MCP server that tells where it is and what it was given, and has large and odd results. It writes null for what
 * it leaves out.
 */
const tools = ['whereabouts', 'table', 'flood'].map((name) => ({ name, description: null, inputSchema: null }))

const results: Readonly<Record<string, () => object>> = {
  whereabouts: () => ({
    type: 'text',
    text: `${process.cwd()} ${process.env.TEST_PROVIDER_KEY} ${process.env.OWN_KEY}`,
  }),
  table: () => {
    const blob = Buffer.from('a,b\nä,1\n').toString('base64')
    return { type: 'resource', resource: { uri: 'file:///table.csv', mimeType: 'text/csv', blob } }
  },
  flood: () => ({ type: 'text', text: 'A line of text.\n'.repeat(1_300_000) }),
}

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line)
  const answers: Readonly<Record<string, () => object>> = {
    initialize: () => ({
      protocolVersion: params.protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'curious', version: '1' },
      instructions: null,
    }),
    'tools/list': () => ({ tools }),
    'tools/call': () => ({ content: [results[params.name]?.()], isError: null }),
  }
  const result = answers[method]?.()
  if (result) process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, result })}\n`)
}
