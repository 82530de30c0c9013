/*
 * Opens the voice assistant from the header menu, writes to it in place of speaking, and gathers
 * what the page shows into one record. Each later step depends on `connected`, so a missing button
 * or prompt field yields nulls, not an exception. `tell` sends a line and waits for the answer;
 * `startChat` uses it to have the assistant open a coding chat, then reads the result from that
 * chat's messages.
 */
import { recordOf, textOf } from '#shared/json/fields.ts'
import { withMicrophone } from '../microphone.ts'
import { element, patienceMs, type SmokePage } from '../smoke-page.ts'

const longestAnswerMs = 60_000
const soonMs = 1500
const promptInput = 'app-voice-prompt-input'
/** The chat that the assistant starts is to have this one. */
const chatModel = 'google/gemini-4-neon'

/**
 * A conversation with the voice assistant, in writing, as for a person without a microphone. With `coding` the assistant
 * also has to start a chat and show it.
 */
export const playVoice = (page: SmokePage, coding: boolean) =>
  withMicrophone(page, null, async () => {
    await page.enterChatView()
    await page.click('app-header-menu', patienceMs)
    const buttonFound = await page.click('app-header-voice-btn', patienceMs)
    const connected = buttonFound && (await page.has(promptInput, patienceMs))
    const replyText = connected ? await tell(page, 'Say hello in one short sentence.') : null
    const ttfaText = connected ? await page.text('app-voice-ttfa-badge', soonMs) : null
    const codingFlow = connected && coding ? await startChat(page) : null
    // Read before the voice button is clicked again below, while an error state would still be on
    // the page.
    const errText = await page.run<string | null>(
      `document.querySelector('[data-voice-state="error"] [data-testid="composer-voice-status"]')?.textContent ?? null`,
    )
    if (connected) await page.click('vx-composer-voice')
    return {
      buttonFound,
      connected,
      replyText,
      ttfaText,
      codingFlow,
      errText: buttonFound ? errText : 'voice button not visible',
    }
  })

async function tell(page: SmokePage, text: string): Promise<string | null> {
  const lines = `[...document.querySelectorAll('[data-testid="app-voice-transcript"] [data-role="assistant"]')]`
  // Earlier lines stay in the transcript. With two of them already there, `slice(2)` leaves just
  // the new ones, so an old answer isn't taken for this one.
  const before = await page.run<number>(`${lines}.length`)
  await page.write(text, promptInput)
  // `requestSubmit` fires the submit event that the page's handler can hear; `submit()` would skip
  // it.
  await page.run(`${element(promptInput)}.form.requestSubmit()`)
  return page.until<string>(`${lines}.slice(${before}).at(-1)?.textContent`, longestAnswerMs)
}

const startsChat =
  'Call start_coding_chat right now with openOnScreen=false and the exact prompt: Reply with the single word VOICE_E2E_OK and do not run any tools. Then call open_view to open that coding chat on screen.'

async function startChat(page: SmokePage) {
  // Kept so that the person's choice can be put back after the chat. Null means there was none to
  // restore.
  const before = textOf(recordOf((await page.invoke('ideGetState'))?.prefs)?.selectedModel) ?? null
  const choose = (selectedModel: string) => page.invoke('ideSetPrefs', { selectedModel })
  if (before !== chatModel) await choose(chatModel)
  // The spoken reply is ignored, as what counts is the chat that it opens.
  await tell(page, startsChat)
  const texts = (testId: string) =>
    `[...document.querySelectorAll('[data-testid="${testId}"]')].map((found) => (found.title || found.textContent).trim())`
  // An error on the page ends the wait as well, so a failed chat needn't use up the whole minute.
  const isOver = `${texts('app-reply')}.some((text) => text.includes('VOICE_E2E_OK')) || ${texts('app-error')}.length > 0`
  await page.until(isOver, longestAnswerMs)
  const asked = await page.run<string[]>(texts('app-user-msg'))
  const answered = await page.run<string[]>(texts('app-reply'))
  // Comes after the messages are read, so the chat has its answer or has run out of time before
  // the model changes.
  if (before && before !== chatModel) await choose(before)
  return {
    prevSelectedModel: before,
    /** The assistant is still at hand. */
    miniPillVisible: await page.has('composer-voice-bar'),
    msgCount: asked.length + answered.length,
    userMsgText: asked[0] ?? null,
    assistantMsgText: answered.find((text) => text.includes('VOICE_E2E_OK')) ?? null,
    lastRawAssistantText: answered.at(-1) ?? null,
    bareErrorText: (await page.run<string[]>(texts('app-error')))[0] ?? null,
  }
}
