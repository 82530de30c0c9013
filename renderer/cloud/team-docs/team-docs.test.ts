/*
 * Tests the client against a `fetch` that plays the cloud and, where a test needs it, a realtime
 * backend peer. Both read the same `steps` array, so what is pushed by HTTP can be heard over
 * either way. The setup before each test empties the shared state, and a test then sets `grant` to
 * allow a connection or `refusal` to make the cloud say no.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startBackendPeer } from '#test/peers/backend.ts'
import { ConvexAccess } from '../convex-browser-client.ts'
import { decodeTeamDocRef, type TeamDocSteps } from './team-doc.ts'
import { TeamDocsClient } from './team-docs-client.ts'

const summary = { docId: 'doc_0123abcd', teamId: 't', title: 'Plan', access: 'team', updatedMs: 1, updatedByName: null }

/** One document, that the cloud and the realtime backend both know. */
const steps: object[] = []
/**
 * While unset, the token request gets a 401.
 */
let grant: (() => object) | undefined
/**
 * Answers every request to the cloud except the one for a token. A response body can be read only
 * once, so each call under test needs a new one.
 */
let refusal: Response | undefined
const asked: string[] = []
const { fetch: reallyFetch } = globalThis
// Emptied in place, because the mock and the backend functions hold on to these same arrays.
beforeEach(() => {
  steps.length = 0
  asked.length = 0
  refusal = undefined
  grant = undefined
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const path = String(input).replace('http://localhost', '')
    if (path.startsWith('http')) return reallyFetch(input, init)
    asked.push(path)
    if (path.endsWith('/sync-token')) return grant ? Response.json(grant()) : new Response('', { status: 401 })
    if (refusal) return refusal
    // The second entry has an access that the decoder doesn't know and must not be heard.
    if (path.endsWith('/docs')) return Response.json({ docs: [summary, { ...summary, access: 'public' }] })
    if (init?.method === 'POST') {
      const push = JSON.parse(String(init.body))
      for (const stepJson of push.steps) {
        steps.push({ version: steps.length + 1, stepJson, clientId: push.clientId })
      }
      return Response.json({ ok: true, version: steps.length })
    }
    return Response.json({ version: steps.length, steps })
  })
})

const push = { docId: summary.docId, version: 0, steps: ['{}'], clientId: 'one' }
/**
 * A short pause lets several polls happen within one test.
 */
const open = (access: ConvexAccess | null = null) => new TeamDocsClient('t', access, { pollMs: 20 })

test('one client pushes steps and the other hears of them, also after its live connection has failed', async () => {
  let isBroken = false
  const backend = await startBackendPeer({
    functions: {
      'teamDocs:stepsSince'() {
        if (isBroken) throw new Error('Broken')
        return { version: steps.length, steps }
      },
    },
  })
  grant = backend.grant
  const access = new ConvexAccess()
  const heard: TeamDocSteps[] = []
  // Keeps a copy of each value as it was when heard.
  const stop = open(access).watchSteps(summary.docId, 0, (told) => heard.push(structuredClone(told)))
  onTestFinished(async () => {
    stop()
    access.clearAuthCache()
    await backend.close()
  })
  await vi.waitFor(() => expect(heard).toHaveLength(1), 5000)
  // Shows that the first value came over the connection and not by HTTP.
  expect(asked).not.toContain(`/api/teams/t/docs/${summary.docId}/steps?since=0`)

  // The backend function throws from here on, so the pushed step can reach the watcher only by
  // polling.
  isBroken = true
  backend.mutate('conversations:list', {})
  await open().pushSteps(push)
  await vi.waitFor(() => expect(heard.at(-1)).toMatchObject({ version: 1, steps: [{ clientId: 'one' }] }), 5000)
})

test('a list tells of changes only, and a refused push differs from one without a network', async () => {
  const hear = vi.fn()
  const stop = open().watchList(hear)
  // More than three requests for the same list, yet `hear` is called once.
  await vi.waitFor(() => expect(asked.length).toBeGreaterThan(3))
  stop()
  expect(hear.mock.calls).toEqual([[[summary]]])

  // Puts the name of the error into the text, so that the two kinds of failure can be told apart.
  const outcome = () =>
    open()
      .pushSteps(push)
      .catch((error: Error) => `${error.name}: ${error.message}`)
  refusal = Response.json({ error: 'Too old' }, { status: 409 })
  expect(await outcome()).toBe('TeamDocRejectedError: Too old')
  refusal = Response.json({}, { status: 503 })
  expect(await outcome()).toBe('Error: Offline')
  refusal = Response.json({}, { status: 404 })
  expect(await open().get(summary.docId)).toBeNull()
})

test('an image that the backend refuses differs from one that it never got', async () => {
  // Read when the function throws, so changing it below changes the next refusal. With the tag the
  // upload ends as 'Not saved', without it as 'Offline'.
  let _tag: string | undefined = 'TeamDocAccessDeniedError'
  const backend = await startBackendPeer({
    functions: {
      'teamDocs:generateImageUploadUrl'() {
        throw Object.assign(new Error('No.'), { _tag })
      },
    },
  })
  grant = backend.grant
  const access = new ConvexAccess()
  onTestFinished(async () => {
    access.clearAuthCache()
    await backend.close()
  })
  const upload = () => open(access).uploadImage(summary.docId, new Blob(['x'], { type: 'image/png' }))
  await expect(upload()).rejects.toThrow('Not saved')
  _tag = undefined
  await expect(upload()).rejects.toThrow('Offline')
})

// In turn: a link in the output of a write tool, ids in its JSON, and a tool that writes nothing.
// In the last case the link in the text counts, and its malformed `b%` stays as it is.
test.each([
  [{ command: 'docs_edit', output: 'See /teams/acme%20co/docs/doc_0123abcd' }, 'acme co', true],
  [{ command: 'vantrel.docs.create', output: '{"docId":"doc_0123abcd","teamId":"t"}' }, 't', true],
  [{ command: 'cat', output: '/teams/other/docs/doc_0123abcd' }, 'b%', false],
])('finds the document that %j has written', (tool, teamId, fromWriteTool) => {
  const text = 'I looked at /teams/b%/docs/doc_0123abcd.'
  expect(decodeTeamDocRef({ text, tools: [tool] })).toEqual({ docId: 'doc_0123abcd', teamId, fromWriteTool })
  // Seven hex digits are one too few for an id, and there is no link around them.
  expect(decodeTeamDocRef({ text: 'doc_0123abc', tools: [] })).toBeNull()
})
