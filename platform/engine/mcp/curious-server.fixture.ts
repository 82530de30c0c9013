/*
 * Answers MCP requests over standard streams. Each line of input is parsed as one JSON-RPC
 * message, its method picks the answer, and that goes out as one line with the same id. A tool
 * call finds its result by the name of the tool.
 */
import { symlinkSync, writeFileSync } from 'node:fs'
import { createInterface } from 'node:readline'

/**
 * A local MCP server that tells where it is and what it was given, has large and odd results, and saves files. It writes
 * null for what it leaves out.
 */
const tools = ['whereabouts', 'table', 'flood', 'save'].map((name) => ({ name, description: null, inputSchema: null }))

const results: Readonly<Record<string, () => object>> = {
  whereabouts: () => ({
    type: 'text',
    text: `${process.cwd()} ${process.env.TEST_PROVIDER_KEY} ${process.env.OWN_KEY}`,
  }),
  table: () => {
    // The bytes are UTF-8 with a letter outside ASCII, so a wrong decoding would show.
    const blob = Buffer.from('a,b\nä,1\n').toString('base64')
    return { type: 'resource', resource: { uri: 'file:///table.csv', mimeType: 'text/csv', blob } }
  },
  save: () => {
    writeFileSync('my report.txt', 'All is well.')
    writeFileSync('engine.json', '{}')
    symlinkSync('my report.txt', 'link.txt')
    return { type: 'text', text: 'Saved as "./my report.txt", ./link.txt and ./engine.json.' }
  },
  // Sixteen bytes, 1,300,000 times: 20.8 MB in a single message.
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
  // A notification such as `notifications/initialized` has no entry and must stay without an
  // answer.
  const result = answers[method]?.()
  if (result) process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, result })}\n`)
}
