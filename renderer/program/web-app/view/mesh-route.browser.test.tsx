/*
 * Runs the mesh page in a browser with `fetch` stubbed, and checks its addresses and a streamed
 * answer. `Site` stands where the web application would: it follows the address, matches it to a
 * route and hands the tab name to MeshRoute, so a navigation comes back as a new prop. The test
 * feeds the answer piece by piece through a stream and looks at the output between the writes.
 */
import '../../../ui/kit.css'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { address, component, set } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import { site } from '../app-routes.ts'
import { MeshRoute } from './mesh-route.tsx'

interface SiteShape {
  props: { account: string | null }
  model: { name: string | undefined }
  messages: { Went: { name: string | undefined } }
  events: {}
}
const Site = component<SiteShape>('Site', {
  init: () => ({ name: undefined }),
  subscriptions: () => [
    address().as((to) => {
      // Only a MeshTab route carries a tab; at any other address the name is undefined.
      const route = site.match(to)
      return { _tag: 'Went', name: route?._tag === 'MeshTab' ? route.tab : undefined } as const
    }),
  ],
  update: { Went: (model, { name }) => set(model, { name }) },
  view: ({ model, props }) => <MeshRoute name={model.name} account={props.account} />,
})

const overview = {
  authenticated: true,
  onlineNodes: 3,
  hostedStobas: 1,
  seededModels: 2,
  account: null,
  updatedAtMs: 0,
  supportedModels: [{ id: 'm', upstreamModel: 'm', label: 'Model M', minTier: 'auto', contextWindow: 8192 }],
}
/**
 * One server-sent event without the blank line that ends it, so that a caller can also send an
 * unfinished one.
 */
const piece = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }], usage: null })}`

/**
 * Polls the text until the matcher holds, since the page renders some time after the action that
 * caused it.
 */
const textOf = (testId: string) => expect.poll(() => page.getByTestId(testId).element().textContent)

test('each tab has its address, and an answer is shown while it grows', async () => {
  const before = location.href
  const asked: Request[] = []
  const answer = new TransformStream<string, string>()
  const writer = answer.writable.getWriter()
  vi.stubGlobal('fetch', async (path: string, options: RequestInit) => {
    asked.push(new Request(path, options))
    if (path === '/api/mesh/overview') return Response.json(overview)
    if (!path.endsWith('/completions')) return Response.json({ error: 'Not now!' }, { status: 503 })
    return new Response(answer.readable.pipeThrough(new TextEncoderStream()))
  })
  onTestFinished(() => {
    vi.unstubAllGlobals()
    history.replaceState(null, '', before)
  })
  // MeshRoute takes `wallet` for the credits tab and replaces the address, which the first check
  // waits for.
  history.replaceState(null, '', '/mesh/wallet')
  show(Site, { account: 'ada' })

  await expect.poll(() => location.pathname).toBe('/mesh/credits')
  await textOf('mesh-credits-awaited').toContain('Not nowTry again')
  await userEvent.click(page.getByTestId('mesh-workspace-nav-playground'))
  expect(location.pathname).toBe('/mesh/playground')

  await userEvent.fill(page.getByTestId('mesh-playground-prompt'), 'Hello')
  await userEvent.click(page.getByTestId('mesh-playground-run'))
  // In server-sent events a line that starts with a colon is a comment, so only `Good ` may reach
  // the output.
  await writer.write(`: begins\n\n${piece('Good ')}\n\n`)
  await textOf('mesh-playground-output').toMatch(/^Streaming.*Good $/)
  await writer.write(piece('day.')) // the last event has no end
  await writer.close()
  await textOf('mesh-playground-output').toMatch(/^Response.*Good day\.$/)
  expect(await asked.find(({ url }) => url.endsWith('/completions'))?.json()).toMatchObject({
    model: 'm',
    stream: true,
  })
})
