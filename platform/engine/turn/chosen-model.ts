import { Effect } from 'effect'
import { EngineError, type EngineModelRef } from '../contract/common.ts'
import type { SessionHooks } from '../contract/plugin.ts'
import type { SessionInfo } from '../contract/records.ts'
import type { EngineParts } from '../parts.ts'

type Needs = Pick<EngineParts, 'agents' | 'catalogue' | 'config'>

/** The model that session, agent or configuration name, in this order; else what a plugin set as default. */
export function chosenModel({ agents, catalogue, config }: Needs, session: SessionInfo): EngineModelRef | undefined {
  return session.model ?? agents.get(session.agent)?.model ?? configuredModel(config.model) ?? catalogue.defaultModel()
}

/** The model that a request goes to, after the hooks' say. */
export const resolveModel = Effect.fnUntraced(function* (
  needs: Needs & Pick<EngineParts, 'hooks'>,
  session: SessionInfo,
  kind: 'title' | 'primary',
) {
  const model = chosenModel(needs, session)
  if (!model) return yield* new EngineError({ code: 'model', message: 'No model is selected.' })
  const event: SessionHooks['experimental.model.resolve'] = { sessionID: session.id, agent: session.agent, kind, model }
  yield* needs.hooks.run('experimental.model.resolve', event, model.providerID)
  const { resolve } = needs.catalogue
  const isOfAnother = event.model.providerID !== model.providerID
  const found = yield* isOfAnother ? resolve(model) : Effect.catch(resolve(event.model), () => resolve(model))
  return event.record?.id === found.model.id ? { ...found, model: event.record } : found
})

/** "<provider>/<model>"; the model's own id may hold more slashes. */
function configuredModel(name: string | undefined): EngineModelRef | undefined {
  const [, providerID, id] = /^([^/]+)\/(.+)$/.exec(name ?? '') ?? []
  return providerID && id ? { providerID, id } : undefined
}
