/*
 * Drives the chat page through one practice task and gives back a flat record with an `ok`
 * verdict. The composer completes the command with Tab, the command is sent as a turn, and the
 * transcript is read before `/tbench status` and `/tbench stop` are sent, in that order, since the
 * first asks about a session that the second ends. The verdict joins three sources: the text on
 * the page, the sessions read through the control client, and the host's own list of containers.
 * With a film the same steps run at a pace people can follow, and a second loop watches for the
 * container during the turn.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import type { SmokeEnv } from '../../../base/env/smoke-env.ts'
import { connectSmokeControlClient } from '../outside.ts'
import { say, type Turn } from '../provider-turns.ts'
import type { SmokeHost } from '../smoke-host.ts'
import { element, patienceMs, type SmokePage } from '../smoke-page.ts'
import { PageVideo } from '../video.ts'

const longestPracticeMs = 360_000
const longestReplyMs = 25_000

/**
 * The labels are searched for in the transcript, and the keys name the results in the record. The
 * last label stops at the colon, so a verdict other than PASS still counts as a stage that was
 * seen; `verifierPassed` asks for PASS separately.
 */
const stages = {
  resolveStage: '[tbench 1/5]',
  runtimeStage: '[tbench 2/5]',
  imageStage: '[tbench 3/5]',
  bootStage: '[tbench 4/5]',
  verifyStage: 'Terminal-Bench Verifier:',
}

/** Those who watch a film of it want to see each letter come, and to read what has come. */
const letterMs = 100
const readingMs = 1400
const lookEveryMs = 1200
/** A film that is shorter shows nothing. */
const leastFilmBytes = 20_000

/** The agent practises with a task in a container, is graded, and the container is gone when the person wants it so. */
export async function runTBenchSmoke(host: SmokeHost, page: SmokePage, { tbenchTask, tbenchVideoPath }: SmokeEnv) {
  await page.enterChatView()
  const video = tbenchVideoPath ? new PageVideo(page, tbenchVideoPath) : null
  try {
    // The page is captured until `finish` is called, so a failed run has to end its film as well
    // before the error goes on.
    const record = await practise(host, page, tbenchTask ?? 'fix-git', video).catch(async (error) => {
      await video?.finish()
      throw error
    })
    const film = (await video?.finish()) ?? null
    // A film that was asked for is part of the verdict. Without ffmpeg `finish` gives null, which
    // counts as 0 bytes, and 0 > 20000 fails the run even if the task passed.
    return { ...record, ok: record.ok && (!video || (film?.bytes ?? 0) > leastFilmBytes), video: film }
  } finally {
    await host.practice.close() // whatever has failed, no container stays
  }
}

async function practise(host: SmokeHost, page: SmokePage, taskSlug: string, video: PageVideo | null) {
  await show(video, 'initial-shell')
  const { error, ...completed } = await completeCommand(page, taskSlug, video)
  if (error) return { ok: false, taskSlug, ...completed, ...nothingRun, error }
  // Taken before the command is sent, so that `hasUsedTools` can leave out what agents did in
  // earlier sessions.
  const begin = Date.now()
  // Not awaited here, because `keepPractice` needs the promise to learn when the turn ends.
  const running = say(page, `/tbench ${taskSlug}`, longestPracticeMs, {
    late: 'timed_out_waiting_for_turn',
    failed: 'turn_error_rendered',
  })
  const [run] = await Promise.all([running, video && keepPractice(host, video, running)])
  // `innerText` leaves out what isn't rendered, so the folds have to be open before the thread is
  // read.
  await page.run(openActivities)
  const thread = `(${element('app-thread')}?.innerText ?? '')`
  // The result isn't looked at: if the label doesn't come in time, the transcript is read anyway
  // and the stage is reported as false.
  await page.until(`${thread}.includes('${stages.bootStage}')`, patienceMs)
  // Read before the two commands below, so their replies can't supply a label or a reward.
  const transcript = await page.run<string>(thread)
  const model = await page.text('app-model-trigger')
  const status = await say(page, '/tbench status', longestReplyMs)
  const stop = await say(page, '/tbench stop', longestReplyMs)
  await show(video, 'final-verifier-and-stop')

  // Counted after the stop command was answered. The reply alone isn't enough: the check below
  // wants this to be 0 too.
  const activeContainersAfterStop = host.practice.listSessions().length
  const seen = Object.entries(stages).map(([stage, label]) => [stage, transcript.includes(label)] as const)
  // "reward = 1.0" gives "1.0", which is recorded as the number 1. Without a match the record has
  // null, and the reward itself has no part in `ok`.
  const reward = /reward\s*=\s*([\d.]+)/i.exec(transcript)?.[1]
  const checks = {
    ...completed,
    selectedModelSwitchedToAgentTavik: /agent tavik/i.test(model ?? ''),
    agentTavikExecutedToolsInContainer: await hasUsedTools(begin),
    verifierPassed: transcript.includes('Terminal-Bench Verifier: PASS'),
    statusCommandOk: says(status, 'Active Terminal-Bench Session'),
    stopCommandCleanedUpContainer: says(stop, 'Stopped Terminal-Bench container') && activeContainersAfterStop === 0,
  }
  // Each value is judged by its truth, so an `autocompletedTaskCount` of 0 fails the run just as a
  // false does.
  const ok = run.err === null && [...Object.values(checks), ...seen.map(([, isSeen]) => isSeen)].every(Boolean)
  return {
    ok,
    taskSlug,
    ...checks,
    containerStagesRenderedInTranscript: Object.fromEntries(seen),
    verifierReward: reward === undefined ? null : Number(reward),
    activeContainersAfterStop,
    transcriptPreview: transcript.slice(-1400),
    error: run.err ?? (ok ? null : 'tbench_e2e_failed'),
  }
}

/** What the record says when the task was never begun. */
const nothingRun = {
  selectedModelSwitchedToAgentTavik: false,
  agentTavikExecutedToolsInContainer: false,
  verifierPassed: false,
  statusCommandOk: false,
  stopCommandCleanedUpContainer: false,
  containerStagesRenderedInTranscript: Object.fromEntries(Object.keys(stages).map((stage) => [stage, false])),
  verifierReward: null,
  activeContainersAfterStop: 0,
  transcriptPreview: '',
}

/** Since then, and not only the steps of the command itself. */
async function hasUsedTools(sinceMs: number): Promise<boolean> {
  // The steps are read from the stored sessions, not from the page. An activity without a time
  // counts as 0 and is dropped as too old. A view is enough, as is a command that doesn't begin
  // with "[tbench".
  const client = await connectSmokeControlClient()
  const sessions = await Promise.all((await client.listSessions()).map(({ id }) => client.getSession(textOf(id) ?? '')))
  return sessions
    .flatMap((session) => listOf(session?.messages, recordOf))
    .flatMap(({ activities }) => listOf(activities, recordOf))
    .filter(({ atMs }) => (numberOf(atMs) ?? 0) >= sinceMs)
    .some(({ command, kind }) => kind === 'view' || (kind === 'command' && !textOf(command)?.startsWith('[tbench')))
}

/** A picture of the moment in which there is a container. */
async function keepPractice({ practice }: SmokeHost, video: PageVideo, running: Promise<unknown>): Promise<void> {
  // `stop` handles both success and failure, so `over` doesn't reject and a failed turn ends the
  // loop too. The race wakes it as soon as the turn ends. A container that appears after 3000 ms
  // is found at the fourth look, at about 3600 ms.
  let isOver = false
  const stop = () => {
    isOver = true
  }
  const over = running.then(stop, stop)
  while (!isOver && practice.listSessions().length === 0) await Promise.race([over, wait(lookEveryMs)])
  if (!isOver) await video.keep('agent-tavik-practicing-in-container')
}

const says = ({ reply }: Turn, text: string) => reply?.includes(text) === true

/** Types the beginning of the command and of the task's name, and lets the composer write the rest. */
async function completeCommand(page: SmokePage, slug: string, video: PageVideo | null) {
  // Filled in step by step and spread into each return, so an early error still shows how far it
  // got.
  const seen = {
    slashPopoverFoundTBench: false,
    runNameAutocompleteFoundTasks: false,
    autocompletedTaskCount: 0,
    runNameTabCompletedTarget: false,
  }
  if (!(await page.has('app-input', patienceMs))) {
    return { ...seen, error: 'missing composer input after login check' }
  }
  if (!(await type(page, '/tbench', video))) return { ...seen, error: 'slash_step_failed' }
  seen.slashPopoverFoundTBench = await offers(page, '/tbench')
  await show(video, 'tbench-slash-popover')
  // `press` does nothing when the element is missing, so its absence has to be found out here.
  if (!(await page.has('app-input'))) return { ...seen, error: 'missing app-input before Tab' }
  await page.press('Tab')
  const tasks = `document.querySelectorAll('[data-testid="composer-mention-option"][data-mention-kind="tbench-task"]')`
  // A length of 0 counts as not yet there, so this waits for the first options. When the time is
  // up, null becomes 0.
  seen.autocompletedTaskCount = (await page.until<number>(`${tasks}.length`, patienceMs)) ?? 0
  seen.runNameAutocompleteFoundTasks = seen.autocompletedTaskCount > 0
  await show(video, 'tbench-runs-catalog-popover')
  // Leaves the last two letters to Tab but writes at least three: "fix-git" is cut to "fix-g", and
  // a name of four letters to its first three.
  await type(page, `/tbench ${slug.slice(0, Math.max(3, slug.length - 2))}`, video)
  // Waited for so that Tab doesn't take an option highlighted earlier; the outcome shows in the
  // comparison below.
  await offers(page, slug)
  await show(video, 'tbench-runs-filtered-popover')
  await page.press('Tab')
  const written = `((field) => (field.value ?? field.textContent).trim())(${element('app-input')})`
  const isWritten = `${written} === ${JSON.stringify(`/tbench ${slug}`)}`
  seen.runNameTabCompletedTarget = (await page.until(isWritten, patienceMs)) !== null
  return { ...seen, error: null }
}

/** Tells whether it could. */
async function type(page: SmokePage, text: string, video: PageVideo | null): Promise<boolean> {
  // Each write replaces the whole field, so growing beginnings look like typing: "/tbench" takes
  // six of them before the full text. Without a film the text is written at once.
  for (let letters = 1; video && letters < text.length; letters++) {
    await page.write(text.slice(0, letters))
    await wait(letterMs)
  }
  return page.write(text)
}

async function show(video: PageVideo | null, moment: string): Promise<void> {
  await video?.keep(moment)
  if (video) await wait(readingMs)
}

/** Whether it is what Tab would take. */
const offers = async (page: SmokePage, text: string) => {
  // With nothing highlighted the expression is undefined, so `until` keeps asking until the time
  // is up.
  const option = `document.querySelector('[data-testid="composer-mention-option"][data-highlighted="true"]')`
  return (await page.until(`${option}?.textContent.includes(${JSON.stringify(text)})`, patienceMs)) !== null
}

/** What an agent did is folded away once it has ended. */
const openActivities = `[...document.querySelectorAll('summary, button')]
  .filter(({ textContent }) => /^\\s*(worked for|ran \\d+) /i.test(textContent))
  .forEach((fold) => fold.click())`
