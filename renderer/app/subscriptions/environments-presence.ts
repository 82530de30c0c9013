import { subscription } from '#platform/page/index.ts'
import { AppMsg } from '../model/messages.ts'

/**
 * Machines come and go while nobody looks. Back at the page, the person sees which are there. The arguments say for whom
 * they are looked up.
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
    return () => listening.abort()
  },
)
