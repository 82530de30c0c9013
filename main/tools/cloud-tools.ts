import type { Feature } from '../host/feature.ts'
import type { RsiToolsOptions } from './rsi-tools.ts'

type CloudToolsHost = Omit<RsiToolsOptions, 'getApiOrigin'>

/** What agents do on the internet with tools of their own: search it, and drive the cloud's self-improvement loops. */
export function cloudTools({ getApiOrigin }: Pick<RsiToolsOptions, 'getApiOrigin'>): Feature<CloudToolsHost> {
  return {
    async plugins(host) {
      const [{ rsiToolsPlugin }, { cloudConversationSyncPlugin }, { webSearchPlugin }] = await Promise.all([
        import('./rsi-tools.ts'),
        import('./conversation-sync.ts'),
        import('./web-search.ts'),
      ])
      return [rsiToolsPlugin({ ...host, getApiOrigin }), cloudConversationSyncPlugin(host), webSearchPlugin()]
    },
  }
}
