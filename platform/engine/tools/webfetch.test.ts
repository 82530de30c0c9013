/*
 * Runs the tool against an HTTP server on a loopback port, so that decoding, redirects and
 * refusals pass through real requests. The server answers from a table of pages, and a few further
 * paths redirect. `read` gives the text of a page or the message of the failure, so that a test
 * compares either as a string. Permission is granted unless a test passes its own `assert`.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Effect } from 'effect'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ToolContext } from '../contract/plugin.ts'
import { webfetchTool } from './webfetch.ts'

/**
 * Bodies made with 'latin1' hold one byte for each \x escape: "\xe9" is the single byte 0xE9,
 * which isn't valid UTF-8 here. So a page reads well only if its encoding is found. `/old.txt`
 * declares none, while `/feed` does so in its XML line. `/huge` has 49 × 20,000 = 980,000 bytes
 * and stays just below the limit of 1 MiB, but `/long` exceeds it.
 */
const pages: Record<string, { type: string; body: string | Buffer }> = {
  '/docs/page': {
    type: 'text/html',
    body: Buffer.from(
      `<head><meta charset="windows-1252"><title>Caf\xe9</title><style>a {}</style></head>
      <script>track()</script><h1>my_name</h1><p>See <a href="../b?c"><b>the\nrest</b></a> or <a href="#x">below</a>.
      <img src="data:image/png;base64,AAAA" alt="A cat"><table><tr><th>Key</th><th>Value</th></tr>
      <tr><td>a</td><td><code>1</code></td></tr></table><pre><code class="language-js">f(\n  1)</code></pre>`,
      'latin1',
    ),
  },
  '/data.json': { type: 'application/json', body: '{"<b>": 1}' },
  '/feed': {
    type: 'text/xml',
    body: Buffer.from('<?xml version="1.0" encoding="windows-1251"?><t>\xcd\xee\xe2\xee\xf1\xf2\xe8</t>', 'latin1'),
  },
  '/old.txt': { type: 'text/plain', body: Buffer.from('\xcd\xee\xe2\xee\xf1\xf2\xe8', 'latin1') },
  '/unclosed': { type: 'text/html', body: `<script>${'i<n;'.repeat(999)}</script>${'<span>x'.repeat(20_000)}` },
  '/huge': { type: 'text/html', body: '<p>One <b>more</b> <a href="/x">paragraph</a></p>'.repeat(20_000) },
  '/long': { type: 'text/plain', body: 'x'.repeat(3_000_000) },
  '/photo': { type: 'image/png', body: Buffer.from([0x89, 0x50, 0]) },
}

/**
 * `origin` is read when a request comes, long after `beforeAll` has set it. `/away` leads to the
 * same server under another host name, which makes it another origin.
 */
const server = createServer(({ url = '' }, response) => {
  const page = pages[url]
  if (url === '/moved') response.writeHead(302, { location: '/docs/page' }).end()
  else if (url === '/away')
    response.writeHead(307, { location: `${origin.replace('127.0.0.1', 'localhost')}/data.json` }).end()
  else if (url === '/round') response.writeHead(301, { location: '/round' }).end()
  else if (page) response.writeHead(200, { 'content-type': page.type }).end(page.body)
  else response.writeHead(404).end()
})
let origin: string
beforeAll(async () => {
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => server.close())

const read = (
  url: string,
  assert: (request: { resources: readonly string[] }) => Effect.Effect<void> = () => Effect.void,
) =>
  Effect.runPromise(
    webfetchTool({ permission: { assert } as never })
      .execute({ url }, { sessionID: 'ses_1' } as ToolContext)
      .pipe(Effect.match({ onSuccess: ({ content }) => content as string, onFailure: ({ message }) => message })),
  )

// The link "../b?c" comes out as `/b?c` because it is resolved against `/docs/page`, where the
// move ended, and not against `/moved`.
test('a page becomes the text that a model needs', async () => {
  expect(await read(`${origin}/moved`)).toBe(`Café

# my_name

See [**the rest**](${origin}/b?c) or below. A cat

Key | Value
a | \`1\`

\`\`\`js
f(
  1)
\`\`\``)
  expect(await read(`${origin}/data.json`)).toBe('{"<b>": 1}')
  expect(await read(`${origin}/feed`)).toContain('<t>Новости</t>')
  expect(await read(`${origin}/old.txt`)).toBe('Новости')
  // The note about the cut counts too, so the length is exactly the limit.
  expect(await read(`${origin}/long`)).toHaveLength(100_000)
  expect(await read(`${origin}/unclosed`)).toMatch(/^( +x){20000}$/)
})

test('a long page is read beside everything else', async () => {
  // The first clock counts this thread alone, the second the whole process. Less than half on this
  // thread means that most of the work ran on others.
  const [here, everywhere] = [process.threadCpuUsage(), process.cpuUsage()]
  expect(await read(`${origin}/huge`)).toMatch(/^One \*\*more\*\* \[paragraph\]/)
  expect(process.threadCpuUsage(here).user).toBeLessThan(process.cpuUsage(everywhere).user / 2)
})

test('whoever may read one site is asked again when it leads to another', async () => {
  const asked: string[] = []
  const note = ({ resources }: { resources: readonly string[] }) => Effect.sync(() => void asked.push(...resources))
  expect(await read(`${origin}/away`, note)).toBe('{"<b>": 1}')
  await read(`${origin}/moved`, note)
  const elsewhere = origin.replace('127.0.0.1', 'localhost')
  // `/moved` stays within its origin and is asked for once; `/away` is asked for twice.
  expect(asked).toEqual([`${origin}/away`, `${elsewhere}/data.json`, `${origin}/moved`])
  expect(await read(`${origin}/round`)).toContain('moved too often')
})

test('what is no page is told', async () => {
  expect(await read(`${origin}/photo`)).toBe(`${origin}/photo is no text, but image/png.`)
  expect(await read(`${origin}/missing`)).toBe(`${origin}/missing can't be read: HTTP 404 Not Found`)
  // The reason differs between systems, so only its presence is checked.
  expect(await read('http://127.0.0.1:1/')).toMatch(/^http:\/\/127.0.0.1:1\/ can't be read: .+/)
  expect(await read('file:///etc/passwd')).toMatch('is no address')
})
