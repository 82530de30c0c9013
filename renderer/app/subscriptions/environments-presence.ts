import { subscription } from '#platform/page/index.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { parseDeepLink } from '../../host-bridge/deep-link.ts'
import { hasMobileBridge, type MobileEvent, subscribeMobileEvents } from '../../host-bridge/phone-bridge.ts'
import { AppMsg } from '../model/messages.ts'

/**
 * Machines come and go while nobody looks. Back at the page, the person sees which are there. A phone's app may ask for
 * them too. The arguments say for whom they are looked up.
 */
export const environmentsPresence = subscription<AppMsg, { scope: string }>(
  'vantrel/AppEnvironmentsPresence',
  (emit) => {
    const refresh = () => document.hidden || emit(AppMsg.EnvPresenceRefreshRequested())
    const listening = new AbortController()
    const { signal } = listening
    addEventListener('focus', refresh, { signal })
    addEventListener('online', refresh, { signal })
    document.addEventListener('visibilitychange', refresh, { signal })
    const stopPhone = hasMobileBridge()
      ? subscribeMobileEvents((event) => asksForEnvironments(event) && emit(AppMsg.EnvOpenedEnvironments()))
      : () => {}
    return () => {
      listening.abort()
      stopPhone()
    }
  },
)

function asksForEnvironments({ topic, payload }: MobileEvent): boolean {
  if (topic !== 'mobile.openDeepLink') return topic === 'mobile.openEnvironments'
  const { kind } = parseDeepLink(textOf(recordOf(payload)?.url) ?? '')
  return kind === 'environments' || kind === 'machine' || kind === 'pair'
}
