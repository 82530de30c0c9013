import { withMicrophone } from '../microphone.ts'
import { element, patienceMs, type SmokePage } from '../smoke-page.ts'

const marker = 'VOICE_E2E_OK'
const longestAnswerMs = 60_000
const soonMs = 1500
const promptInput = 'app-voice-prompt-input'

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
  const before = await page.run<number>(`${lines}.length`)
  await page.write(text, promptInput)
  await page.run(`${element(promptInput)}.form.requestSubmit()`)
  return page.until<string>(`${lines}.slice(${before}).at(-1)?.textContent`, longestAnswerMs)
}

async function startChat(page: SmokePage) {
  const prompt = `Reply with the single word ${marker} and do not run any tools.`
  const said = await tell(
    page,
    `Call start_coding_chat right now with openOnScreen=true and the exact prompt: ${prompt}`,
  )
  const replies = `[...document.querySelectorAll('[data-testid="app-reply"]')]`
  const isThere = `${replies}.some(({ textContent }) => textContent.includes('${marker}'))`
  const chatAnswered = (await page.until(isThere, longestAnswerMs)) !== null
  return { said, chatAnswered, turnError: await page.text('app-error') }
}
