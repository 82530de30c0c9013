/*
 * Runs sessions against a scripted model and looks at the requests that reach it, to show what a
 * compaction keeps, drops and tells again. `answers` are used up in order, one for each request,
 * while `aside` chooses its answer by the request and can leave it to the list by giving
 * undefined. Where the window or the provider matters, `sumUpSession` is called directly with a
 * handmade event. Goals and prompts that don't fit the model are tested the same way, through
 * whole conversations.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test, vi } from 'vitest'
import type { ModelMessage, SessionHooks } from '#platform/engine/index.ts'
import { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import { startLocalHarness, startTestHarness } from '../harness.fixture.ts'
import { sumUpSession } from './sum-up-session.ts'

type Started = Awaited<ReturnType<typeof startTestHarness>>

const compact = async ({ engine, sessionID, wait }: Started) => {
  await Effect.runPromise(engine.sessions.compact({ sessionID }))
  await wait()
}
/**
 * The contents of one request, by default the last. They are JSON, so a line break shows up as a
 * backslash and an n, which the expected texts below have to allow for.
 */
const told = ({ model }: Started, request = -1): readonly string[] =>
  model.requests.at(request)!.body.messages.map(({ content }) => JSON.stringify(content))

test('a rule holds after a compaction, and the prompt begins the same from step to step', async () => {
  const look = [{ call: 'shell', input: { command: 'true' } }]
  const started = await startTestHarness({ answers: [['Yes.'], look, look, ['Done.']] })
  // Only the first line is a rule to keep. The second is an error message and the third a wish for
  // the moment, though both sound like prohibitions.
  await started.ask('Never push to main.\nCannot assign to a, it is a read-only property.\nDon’t build it yet.')
  await compact(started)
  await started.ask('Look around.')
  // Request 0 is the first question. The compaction asks the model nothing, so 1 to 3 are the
  // three steps of the second question: two calls and the last answer.
  const requests = [1, 2, 3].map((index) => told(started, index))
  // The next heading follows directly on the rule, which shows that neither of the other two lines
  // was listed with it.
  for (const request of requests) expect(request.join()).toContain('(Verbatim)\\n- Never push to main.\\n## ')
  // Each request has to repeat the one before it unchanged and only add to its end.
  expect(requests[1]!.slice(0, requests[0]!.length)).toEqual(requests[0])
  expect(requests[2]!.slice(0, requests[1]!.length)).toEqual(requests[1])
  expect(started.harness.diag).toMatchObject({ compactions: 1, prefixInvalidations: 0 })
})

test('what stays after a compaction is told once', async () => {
  const long = `Early words. ${'And so on. '.repeat(1000)}`
  const started = await startTestHarness({ answers: [[long], ['Late words.'], ['Yes.']] })
  await started.ask('Begin')
  await started.ask('Go on')
  await compact(started)
  await started.ask('Still there?')
  const text = told(started).join()
  // With the g flag every hit is returned in order, so words that stood both in the summary and in
  // a kept message would show up twice and fail the comparison.
  expect(text.match(/Early words|Late words|Still there/g)).toEqual(['Early words', 'Late words', 'Still there'])
})

test('a long task stands below the short words that belong to it, also after two compactions', async () => {
  // About 2000 characters. The last sentence shows whether the end was cut off.
  const task = `Mend the fence. ${'It has many boards. '.repeat(100)}Paint it green.`
  const started = await startTestHarness({ answers: [['Mended.'], ['Shall I paint?'], ['Painted.'], ['Yes.']] })
  await started.ask(task)
  await started.ask('Go on.')
  await compact(started)
  await started.ask('Yes.')
  await compact(started)
  await started.ask('Is it dry?')
  // Stringified and without its outer quotes, the text is escaped just as in `told`. "Yes." alone
  // would say little, so the task that it belongs to has to stand below it.
  expect(told(started).join()).toContain(
    JSON.stringify(`Current user request:\nYes.\n\nBefore that:\n${task}\n`).slice(1, -1),
  )
})

test('a picture that was refused is not sent again, neither before nor after a compaction', async () => {
  let refuses = false
  const requests: string[] = []
  const started = await startLocalHarness({
    provider: 'own',
    input: ['text', 'image'],
    aside({ body }) {
      const hasPicture = JSON.stringify(body.messages).includes('data:image/png')
      // Noted before the answer is given, so refused requests are counted, too.
      requests.push(hasPicture ? (refuses ? 'refused' : 'seen') : 'none')
      return hasPicture && refuses ? { status: 400, error: 'Could not process image' } : ['Well.']
    },
  })
  const { ask, engine, sessionID, wait } = started
  const files = [{ uri: 'data:image/png;base64,iVBORw0KGgo=', name: 'door.png', source: { type: 'inline' } }] as const
  const show = async (text: string) => {
    await Effect.runPromise(engine.sessions.prompt({ sessionID, text, files }))
    await wait()
  }
  await show('Which colour?')
  await compact(started)
  await ask('Is it nice?')
  refuses = true // another model answers now
  await ask('And now?')
  await ask('Still?')
  await show('And this one?')
  await compact(started)
  await ask('Done?')
  // The picture is seen, and seen again after the compaction. "And now?" is refused and repeated
  // without it, and "Still?" goes without it at once. The second picture is refused and left out
  // in the same way, and after another compaction the last question has none.
  expect(requests).toEqual(['seen', 'seen', 'refused', 'none', 'none', 'refused', 'none', 'none'])
})

test('what the agent has read and found last outlives a compaction', async () => {
  const found = `Boards rot. ${'The third one has to go. '.repeat(40)}The gate is fine.`
  const converse = async (count: number) => {
    const read = (at: number) => ({ call: 'read', input: { path: `${at}.txt` } })
    // The tenth step says something before it reads. With a count of 3 there is no such step, so
    // that run is only about the files.
    const steps = Array.from({ length: count }, (_, at) => (at === 9 ? [found, read(at)] : [read(at)]))
    const started = await startTestHarness({ answers: [...steps, ['Read.'], ['Yes.']] })
    for (const at of steps.keys()) {
      await writeFile(path.join(started.folder, `${at}.txt`), `Board ${at}. ${'Wood '.repeat(800)}`)
    }
    await started.ask('Read all.')
    await compact(started)
    await started.ask('Still there?')
    return told(started).join()
  }
  // Two more files are read after the finding, and still its whole text has to be there.
  expect(await converse(12)).toContain(found)
  const text = await converse(3)
  expect(text).toContain(`Board 2. ${'Wood '.repeat(800)}`)
  // Of three files only the one read last has to come through in full. This looks for the whole
  // text, so a shortened Board 1 would pass.
  expect(text).not.toContain(`Board 1. ${'Wood '.repeat(800)}`)
})

test('rules outlast small talk and two compactions', async () => {
  // Small talk with "never" and "don't" in each sentence. If these were taken for rules, they
  // could push out the real one at the end.
  const talk = Array.from({ length: 12 }, (_, day) => `On day ${day} one never knows, and I don't mind.`)
  const rules = Array.from({ length: 13 }, (_, file) => `Don't touch file-${file}.`)
  const started = await startTestHarness({ answers: Array.from({ length: 4 }, () => ['Yes.']) })
  await started.ask(`${talk.join(' ')} Never push to main.`)
  await compact(started)
  await started.ask('Go on.')
  await compact(started)
  await started.ask('And on.')
  expect(told(started).join()).toContain('- Never push to main.')
  await started.ask(rules.join(' '))
  // With the rule about main there are 14, and the newest 12 remain: that rule and the one for
  // file-0 have given way.
  expect(started.harness.sessionState(started.sessionID).userSecurityConstraints).toEqual(rules.slice(1))
})

const done = ['All is done. [GOAL_COMPLETE]']

test('an agent that calls its goal reached is asked for a check twice', async () => {
  const { ask, harness, model, sessionID } = await startTestHarness({ answers: [done, done, done] })
  await ask('/goal Mend the fence.')
  // The first answer and one for each of the two requests for a check. After that the agent isn't
  // asked again, but the goal stays active, as its word alone doesn't complete it.
  expect(model.requests).toHaveLength(3)
  expect(harness.sessionState(sessionID).goalModeStatus).toBe('active')
})

test.each([
  ['The gate opens. PASS', 'complete'],
  ['[VERIFY_FAILED] It squeaks.', 'active'],
])('after a check that says "%s" the goal is %s', async (word, status) => {
  const prompt = 'Look whether the gate opens.'
  const check = [{ call: 'subagent', input: { agent: 'verify', description: 'Check', prompt } }]
  const { ask, harness, sessionID } = await startTestHarness({
    answers: [check, ['I wait.'], done, ...(status === 'active' ? [done, done] : [])],
    // Answers only the subagent that does the check; the main agent goes on with the list above.
    aside: ({ body }) => (JSON.stringify(body.messages[1]).includes('You are a subagent') ? [word] : undefined),
  })
  await ask('/goal Mend the gate.')
  // The sum covers both cases: a passed check counts one completion, while a failed one leaves two
  // claims that are blocked.
  await vi.waitFor(() =>
    expect(harness.diag.goalVerifiedCompletions + harness.diag.goalVerifyGateBlocks).toBe(status === 'active' ? 2 : 1),
  )
  const { goalModeStatus, lastCheck } = harness.sessionState(sessionID)
  expect([goalModeStatus, lastCheck?.outcome]).toEqual([status, status === 'complete' ? 'passed' : undefined])
})

test('a small window that is summed up again at once gets a shorter summary and only what nobody has answered', async () => {
  const { harness, sessionID } = await startTestHarness()
  const talk: ModelMessage[] = Array.from({ length: 40 }, (_, index) => ({
    id: `m${index}`,
    role: index % 2 === 0 ? 'user' : 'assistant',
    content: 'Word for word. '.repeat(20),
  }))
  // Each call gets its own event, and `sumUpSession` leaves its result there. No turn passes
  // between the calls, so the second and third come too soon after the one before.
  const compact = async (messages: ModelMessage[]) => {
    const model = { providerID: 'quorlix', id: 'm' }
    const event: SessionHooks['compaction'] = { sessionID, model, messages, contextTokens: 8192 }
    await sumUpSession(harness, event)
    return event.result!
  }
  // A sixth of 8192 is less than the usual tail, so the room is 2048 tokens, which is also a
  // quarter of the window. The 22 messages from m18 to m39 are those that fit.
  expect((await compact(talk)).metadata).toEqual({ keepID: 'm18' })
  const second = await compact(talk)
  // There is no room now, and the last message is an answer, so the search for a tail stops at
  // once and no `keepID` is given.
  expect(second.metadata).toEqual({ cooldownGuarded: true })
  expect(second.summary.length).toBeLessThanOrEqual(1200)
  // The new message is kept in spite of its length because nobody has answered it. The answer m39
  // before it ends the tail.
  const { metadata } = await compact([...talk, { id: 'new', role: 'user', content: 'Correct this. '.repeat(200) }])
  expect(metadata).toEqual({ cooldownGuarded: true, keepID: 'new' })
})

test('a prompt that is too long for the model fails in plain words, and the next one is answered', async () => {
  const { ask, transcript } = await startTestHarness({
    aside: ({ body: { messages } }) =>
      JSON.stringify(messages).length > 60_000
        ? { status: 400, error: 'The request exceeds the available context size.' }
        : ['Yes.'],
  })
  await ask('Mend the fence.')
  // About 66,000 characters, above the limit of the scripted model. The refusal may reject the
  // call; what counts is the transcript.
  await ask(`Correct this: ${'And so on. '.repeat(6000)}`).catch(() => {})
  expect(JSON.stringify(await transcript())).toContain('Too long for this model. Send it in parts')
  await ask('What is my name?')
  // If the long prompt were sent along again, this request would exceed the limit as well and get
  // no answer.
  expect((await transcript()).at(-2)).toMatchObject({ content: [{ text: 'Yes.' }] })
})

test.each(['quorlix', 'own'])(
  'a model of %s that has no room for the instructions is called too small',
  async (provider) => {
    const { ask, transcript } = await startLocalHarness({
      provider,
      // Refuses every request, however short, so sending less can't help. That sets it apart from
      // the test before, where only one prompt was too long.
      aside: () => ({ status: 400, error: 'The request exceeds the available context size.' }),
    })
    await ask('Hello there').catch(() => {})
    await ask('Hello?').catch(() => {})
    expect(JSON.stringify((await transcript()).at(-1))).toContain('"This model is too small for agents.\\nIt should')
  },
)

test('Agent Tavik goes on from its ledger', async () => {
  const tavik = new AgentTavik()
  const { harness, home, sessionID } = await startTestHarness({ neighbours: { tavik, sidecars: tavik.sidecars } })
  const [plugin] = tavik.plugins({ paths: { sessions: path.join(home, 'sessions') } })
  await Effect.runPromise(Effect.scoped(plugin!.effect(harness.engine)))
  const event: SessionHooks['compaction'] = {
    sessionID,
    model: { providerID: 'agent-tavik', id: 'm' },
    contextTokens: 8192,
    messages: [{ role: 'user', content: 'Never push. Mend the fence.' }],
  }
  await sumUpSession(harness, event)
  // The s flag lets the dots cross lines. The pattern fixes the order: the epoch, which the first
  // compaction raises from 0 to 1, then the ledger, then the ordinary summary.
  expect(event.result?.summary).toMatch(/^\[Agent Tavik Epoch 1.*<tavik_symbolic_state_ledger>.*\n\[Compacted earlier/s)
  // `sumUpSession` starts the digest of findings without waiting for it, so the observation may
  // arrive only after it has returned.
  await vi.waitFor(() => expect(tavik.sidecars.listObservations()).toHaveLength(1))
})
