import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { hasMobileBridge } from '../../host-bridge/phone-bridge.ts'
import { BrowserVoice } from './browser-voice.ts'
import type { ChatVoice } from './chat-voice.ts'
import { canHearSpeech } from './hear-speech.ts'
import { PhoneVoice } from './phone-voice.ts'
import { canSpeak } from './speech-queue.ts'

let opened: ChatVoice | null = null

/**
 * The one voice of this page. Null where there is none: the desktop program hears and speaks by services of its own, which
 * its chat uses.
 */
export function openChatVoice(): ChatVoice | null {
  if (hasDesktopBridge()) return null
  if (hasMobileBridge()) opened ??= new PhoneVoice()
  else if (canHearSpeech() || canSpeak()) opened ??= new BrowserVoice()
  return opened
}
