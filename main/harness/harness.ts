import { personal } from '../base/person.ts'
import type { Feature } from '../host/feature.ts'
import type { HarnessPluginContext, HarnessPluginOptions } from './context.ts'
import type { HarnessHost } from './host.ts'
import type { LocalPromptPrefix, PrefixRequest } from './turn/prompt-prefix.ts'

export interface Harness extends Feature<HarnessHost> {
  /** How a session of a local model begins; undefined while the engine hasn't started. */
  readonly promptPrefix: (turn: PrefixRequest) => Promise<LocalPromptPrefix | undefined>
}

/** What makes agents behave. Its neighbours come from the parts of the program that are there. */
export function harness(options: Omit<HarnessPluginOptions, 'host' | 'onStart'>): Harness {
  // Through the engine it would hold on to all that was said.
  const state = personal((): { started?: HarnessPluginContext } => ({}))
  return {
    async plugins(host) {
      const { createHarnessPlugin } = await import('./plugin.ts')
      const onStart = (started: HarnessPluginContext) => {
        state().started = started
      }
      return [createHarnessPlugin({ ...options, host, onStart })]
    },
    async promptPrefix(turn) {
      const { promptPrefix } = await import('./turn/prompt-prefix.ts')
      const { started } = state()
      return started && promptPrefix(started, turn)
    },
  }
}
