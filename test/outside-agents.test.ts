/*
 * Tests handing tasks to another agent program, from switching it on in the settings to what
 * remains when its person leaves. Two scripted agents, one per generation of the protocol, take
 * their steps from the lines of the prompt, while a scripted model decides when to delegate. The
 * tests push the model's answers to a shared list just before they are needed, so they must run in
 * order and use up what they push. Most share one program and its window, and the last starts its
 * own to log out and in.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { type AcpPeerOptions, makeAcpPeer } from '#test/peers/acp-agent.ts'
import { type Answer, type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { startCloudPeer } from '#test/peers/cloud.ts'
import { openProgram } from './person.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`
/**
 * Selectors are kept within this section, so that the same labels elsewhere in the settings are
 * not hit.
 */
const section = byId('app-settings-antigravity-delegate')
const inSection = (label: string) => `${section} [aria-label="${label}"]`
const requests = byId('app-pending-questions')
const thread = byId('app-thread')
const pane = byId('app-subagent-pane')
const row = '[data-subagent-row]'

let folder: string
/** Programs that speak one generation of the protocol each. */
let agents: Record<1 | 2, ReturnType<typeof makeAcpPeer>>
/**
 * The peer holds this very array, so answers pushed later are the ones it gives. It must be
 * changed in place and not replaced.
 */
const answers: Answer[] = []
let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
let invoke: (method: string, said: object) => Promise<unknown>
let focus: (selector: string) => Promise<unknown>
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'vantrel-agents-'))
  // A remaining fraction of 0.4 is what the settings later show as '40 % left'.
  const buckets = [{ name: 'Week', window: 'weekly', remaining_fraction: 0.4 }]
  const agent = (options: AcpPeerOptions) => {
    const place = path.join(folder, `${options.generation}`)
    mkdirSync(place)
    return makeAcpPeer(place, { ...options, usage: { status: 'SUCCESS', groups: [{ name: 'All', buckets }] } })
  }
  // Both are made before the launch, each in a folder named after its generation. The program
  // learns their paths later, through the settings.
  agents = { 1: agent({ generation: 1 }), 2: agent({ generation: 2 }) }
  model = await startChatModelPeer({ answers, routes: { 'POST /v1/prefix/prewarm': {} } })
  app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  const window = await app.firstWindow()
  await window.page.run('document.title') // however long the first page takes
  page = driver(window.page)
  // Focuses without a click, so it works even when the element is moving.
  focus = (selector) => window.page.run(`document.querySelector(${JSON.stringify(selector)}).focus()`)
  invoke = (...said) => window.page.run(`VantrelDesktop.ide.invoke(...${JSON.stringify(said)})`)
})
afterAll(async () => {
  await app.close()
  await model.close()
  // The copies of the project lie beside the home folder and not in it, so they have to be removed
  // by themselves.
  for (const made of [folder, copyOf(1), copyOf(2)]) rmSync(made, { recursive: true, force: true })
})

/** The model hands the steps to the other agent. */
const delegate = (description: string, steps: readonly string[], more: object = {}): Answer => {
  // One step per line. The agent peer acts on lines such as 'run' or 'edit' and says the ones it
  // has no action for.
  const input = { description, prompt: steps.join('\n'), ...more }
  return [{ call: 'external_agents_delegate_antigravity', input }]
}

/** Where an agent works when it is to leave the project alone. */
const copyOf = (generation: 1 | 2) => `${app.home}-wt-aside-${generation}`

/**
 * The last message of the latest request, which is the tool's result if the model has just been
 * told how a task went.
 */
const toldModel = (): string => model.requests.at(-1)!.body.messages.at(-1).content

/** With the keyboard: while settings load, they move away under the mouse. */
async function press(control: string) {
  await page.waitFor(`${control}:enabled`)
  await focus(control)
  await page.press('Enter')
}

async function enter(field: string, text: string, submit?: string) {
  await page.waitFor(field)
  await focus(field)
  await page.type(text)
  // With a submit button given, Enter waits until the button is enabled, which means that the page
  // has taken in the text.
  if (submit) await page.waitFor(`${submit}:enabled`)
  await page.press('Enter')
}

const say = (text: string) => enter(byId('app-input'), text, byId('app-submit'))

/** They open with all sections folded. */
async function openSettings() {
  await page.click(byId('app-account-menu-trigger'))
  await page.click(byId('account-menu-item-settings'))
  // The first button of the section unfolds it. The next line waits for that, as its controls are
  // needed at once.
  await press(`${section} button`)
  await page.waitFor(`${section} [aria-expanded="true"]`)
}

test('a person switches another agent on, signs in to it and gives it a task', async () => {
  await openSettings()
  await press(inSection('Hand tasks to it (Antigravity)'))
  await page.waitFor(section, 'Not installed')
  // Until now the program could not be found. The path of the first generation's peer changes that
  // without a restart.
  await enter(inSection("Path of Antigravity's program"), agents[1].program)
  await page.waitFor(section, 'Ready · 1.5.30 · 40 % left')
  await press(byId('antigravity-sign-in'))
  const code = '[aria-label="Code from the browser"]'
  // The code field has no test id, so the button is found through the form around it.
  await enter(code, '4/right', `form:has(${code}) button`)
  await page.waitFor(section, 'Signed in')
  await page.click(byId('app-settings-close'))

  // Two answers for one prompt: the delegation, and what the model says once the result is back.
  answers.push(delegate('Say hello', ['Hello.']), ['It has said so.'])
  await say('Say hello')
  await page.waitFor(requests, 'Hand a task to Antigravity?')
  // Later tests rely on this: they hand over tasks without being asked for permission to do so
  // again.
  await page.click(byId('permission-always'))
  await page.waitFor(thread, 'It has said so.')
  await openSettings()
  await press(inSection('Model of Antigravity'))
  // An entry of the agent's own shows that its list of models has been fetched.
  await page.waitFor('.vx-select-popup', 'deep')
  await page.press('Escape')
  await page.click(byId('app-settings-close'))
})

// The same three tests run for both generations, so a difference in the protocol shows up as a
// failure of one of them.
for (const generation of [1, 2] as const) {
  const agent = () => agents[generation]
  // The session of each prompt the agent got, in order. The same id twice means that the agent was
  // talked to again in the same session.
  const sessions = () =>
    agent()
      .received('session/prompt')
      .map(({ sessionId }) => sessionId)
  const notes = () => path.join(app.home, 'notes.txt')

  test(`generation ${generation}: a person sees what the agent does, decides, answers and talks to it`, async () => {
    // Points the running program at the agent of this generation, for this test and the two after
    // it.
    await invoke('delegateAntigravitySetConfig', { binaryPath: agent().program })
    writeFileSync(notes(), 'first\n')
    // The peer keeps what it received across tests, so the new prompts are the ones after this
    // count.
    const before = sessions().length
    // One step for each thing a person can meet: a thought, a command to deny, an edit, a
    // question, a command that keeps running, and the final words.
    const steps = ['think Which files?', 'run rm -rf build', 'edit notes.txt', 'ask', 'watch make dev', 'All is tidy.']
    answers.push(delegate('Tidy up', steps), ['It is tidy.'])
    await say('Tidy up')
    await page.waitFor(requests, 'rm -rf build')
    await page.click(byId('permission-deny'))
    await page.waitFor(requests, 'Which colour?')
    // The row is taken from the part of the thread that is live, not from a finished turn.
    await page.click(`${thread} [data-live] ${row}`)
    // The denied command does not end the task: the edit after it is already in the pane.
    for (const shown of ['Which files?', 'denied', '+edited']) await page.waitFor(pane, shown)
    await page.click(byId('question-field-option-colour-other'))
    await enter(byId('question-field-custom-colour'), 'teal')
    await page.waitFor(requests, 'make dev')
    // What was typed for the other choice goes to the agent under a field of its own,
    // 'colour_other'.
    await page.waitFor(pane, '"colour_other":"teal"')
    await page.click(byId('permission-once'))
    await page.waitFor(pane, 'ran make dev') // and still runs
    // Said while the command still runs. It becomes part of the same task, so the model hears one
    // result for both.
    await enter(byId('app-subagent-input'), 'Enough.')
    await page.waitFor(thread, 'It is tidy.')
    // Only the second generation tells one message from the next.
    expect(toldModel()).toContain(generation === 1 ? 'Enough.All is tidy.' : 'Enough.\\n\\nAll is tidy.')
    expect(toldModel()).not.toContain('Failure')

    // The task is over by now, and the agent can still be talked to from its pane.
    await enter(byId('app-subagent-input'), 'And then?')
    await page.waitFor(pane, 'And then?')
    const [session] = sessions().slice(before)
    // Three prompts, the task, 'Enough.' and 'And then?', must all have gone to the one session.
    await vi.waitFor(() => expect(sessions().slice(before)).toEqual([session, session, session]))
  })

  test(`generation ${generation}: an agent that is stopped or dies can be talked to again`, async () => {
    const before = sessions()
    // The model delegates twice within a single prompt. The first task waits for a permission and
    // is stopped, and the second dies by itself.
    answers.push(delegate('Remove it', ['run rm -rf dist']), delegate('Try it', ['Hm.', 'die']), ['Neither.'])
    await say('Go on')
    await page.waitFor(requests, 'rm -rf dist')
    await page.click('[data-testid^="act-subagent-stop-"]')
    await page.waitFor(thread, 'Neither.')
    // Stopping the agent must also take its open request off the screen.
    expect(await page.text()).not.toContain('wants to run')
    // The latest result belongs to the agent that died, so its id leads to that agent's row.
    const [id] = /ext_agy_\w+/.exec(toldModel()) ?? []
    await page.click(byId(`act-subagent-trigger-${id}`))
    await page.waitFor(pane, 'Antigravity has ended unexpectedly (exit 3)\nOut of ideas.')
    await enter(byId('app-subagent-input'), 'Once more.')
    await page.waitFor(pane, 'Once more.')
    const [stopped, died] = sessions().slice(before.length)
    // The stopped and the dead task have one prompt each. 'Once more.' must go to the dead one's
    // old session, although its process had to be started again.
    await vi.waitFor(() => expect(sessions().slice(before.length)).toEqual([stopped, died, died]))
    // Two ids that are new and differ from each other add exactly two to the set of earlier ones.
    expect(new Set([...before, stopped, died]).size).toBe(new Set(before).size + 2)
  })

  test(`generation ${generation}: work in a copy of the project belongs to its chat`, async () => {
    writeFileSync(notes(), 'first\n')
    // The name, the mail address and the unsigned commit are set per call, so the test does not
    // depend on the git settings of the computer.
    const git = (...words: string[]) => execFileSync('git', ['-C', app.home, ...identity, ...words])
    git('init', '-q')
    git('add', notes())
    // The second generation finds this file committed already, so the commit has to be allowed
    // with nothing to record.
    git('commit', '-qm', 'first', '--allow-empty')
    // The 'wait' step keeps the agent at work while the person visits another chat and comes back.
    answers.push(delegate('Note it', ['edit notes.txt', 'wait', 'Noted.'], { worktree: `aside-${generation}` }), [
      'It is noted.',
    ])
    await page.click(byId('app-new-chat'))
    await page.waitFor('h1', 'New chat')
    await say('Note it')
    await page.click(row)
    await page.waitFor(pane, '+edited')
    await page.click(byId('app-new-chat'))
    await page.waitFor('h1', 'New chat')
    // The new chat must show nothing of the task that is still running in the other one.
    expect(await page.text()).not.toMatch(/Antigravity|Active Work/)
    // Opens the chat from the sidebar, where the agent's row has to be found again.
    await page.click('[data-testid^=app-sidebar-conv-][data-testid$=-hit]')
    await page.waitFor(row, 'Antigravity · Note it')
    await page.click(row)
    // Ends the wait, after which the model gets the result and gives its last answer.
    await enter(byId('app-subagent-input'), 'Go on.')
    await page.waitFor(thread, 'It is noted.')
    const [copied, own] = [path.join(copyOf(generation), 'notes.txt'), notes()].map((file) =>
      readFileSync(file, 'utf8'),
    )
    // The edit is in the copy alone, and the project's own file is as it was committed.
    expect([copied, own]).toEqual(['first\nedited\n', 'first\n'])
  })
}

test('the model hears what a helper has done after a usage limit', async () => {
  await invoke('delegateAntigravitySetConfig', { autoResumeAfterUsageLimit: true })
  // The agent reports a limit that resets in a second. The model's first reply comes at once,
  // before the work has been taken up again.
  answers.push(
    delegate('Count the files', ['\u26a0 Individual quota reached. Resets in 1s.']),
    ['It waits.'],
    ['Good.'],
  )
  await page.click(byId('app-new-chat'))
  await page.waitFor('h1', 'New chat')
  await say('How many files are there?')
  await page.waitFor(thread, 'It waits.')
  await page.click(row)
  // Waits for the note in the pane, so that the next prompt is sent after the limit is over.
  await page.waitFor(pane, 'it has reset.')
  await say('And?')
  await page.waitFor(thread, 'Good.')
  // The result goes to the model in the same message as the person's next words and ahead of them,
  // so no prompt is needed for it alone.
  expect(toldModel()).toMatch(
    /<delegated_agent_result [\s\S]*\nTask: Count the files\n[\s\S]* it has reset\.\n[\s\S]*And\?/,
  )
})

test('nobody who has left is worked for, and the next person hears nothing of it', async () => {
  const home = mkdtempSync(path.join(folder, 'home-'))
  const cloud = await startCloudPeer()
  // An agent of its own, whose record of prompts starts empty. This makes the count of one below
  // meaningful.
  const agent = makeAcpPeer(mkdtempSync(path.join(folder, 'agent-')), {})
  const env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''), VANTREL_API_ORIGIN: cloud.origin }
  const program = await openProgram(home, env)
  onTestFinished(async () => {
    await program.quit()
    await cloud.close()
  })
  await program.signIn('ada@example.org')
  await program.waitFor('app-sidebar', 'Ada')
  const config = { enabled: true, binaryPath: agent.program }
  await program.run(`VantrelDesktop.ide.invoke('delegateAntigravitySetConfig', ${JSON.stringify(config)})`)
  // No answer for after the task is pushed, as the model is not expected to be asked again.
  answers.push(delegate('Tidy up', ['run rm -rf dist', 'edit notes.txt']))
  writeFileSync(path.join(home, 'notes.txt'), 'first\n')
  await program.say('Tidy up')
  await program.click('permission-always')
  // The logout comes while the command waits for permission, with the edit still to be done.
  await program.waitFor('app-pending-questions', 'rm -rf dist')

  await program.call('authLogout')
  // Another person signs in to the same running program and the same home folder.
  await program.signIn('bob@example.org')
  await program.waitFor('app-sidebar', 'Bob')
  // Still the one prompt from before the logout, so nothing has been started again for either
  // person.
  expect(agent.received('session/prompt')).toHaveLength(1)
  // The edit was the step after the open request, so an unchanged file shows that the agent did
  // not go on.
  expect(readFileSync(path.join(home, 'notes.txt'), 'utf8')).toBe('first\n')
  expect(await program.run<string>('document.body.innerText')).not.toMatch(/rm -rf|Antigravity|Tidy up|Active Work/)
})

/**
 * Defined below its use, which works because the tests run after the whole module has loaded.
 */
const identity = ['-c', 'user.name=a', '-c', 'user.email=a@b.test', '-c', 'commit.gpgSign=false']
