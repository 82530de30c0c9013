/*
 * Answers the messages of the network part: a handler takes the page model and returns the next
 * one, in some cases with a command for work outside the page. A click that starts such work marks
 * it with `begin`, and the matching `Settled` message clears it with `end`, so both must use the
 * same work name. Seeding and fleet results then load the topology again.
 */
import { set } from '#platform/page/index.ts'
import { InitDesktopPair, ToggleDesktopSwarmSeed, UpdateEarnPrefs } from '../commands.ts'
import { meshModeLabel } from '../labels.ts'
import { type MeshHandlers, type MeshPageModel, Msg, type NetworkMessages } from '../page-shape.ts'
import type { MeshTopology } from '../records.ts'
import { begin, end, failure, goTo, info, load, loaded, success } from '../steps.ts'

export const networkHandlers: MeshHandlers<NetworkMessages> = {
  SettledTopology: (model, { answer }) =>
    loaded(model, 'topology', answer, (topology) => ({
      topology,
      network: set(model.network, { graph: { ...model.network.graph, selectedId: selectedIn(topology, model) } }),
    })),
  ChangedNetwork: (model, { choice }) => set(model, { network: set(model.network, choice) }),
  ClickedNodeAction: (model, { id }) => {
    const node = model.topology?.nodes.find((known) => known.id === id)
    // A node without a tier, or an id the topology doesn't hold, leaves the playground's tier as
    // it is.
    const tier = node?.privacyTier ?? model.playground.tier
    const tried = set(model, { playground: set(model.playground, { tier }) })
    return goTo(tried, 'playground', info(`Playground asks for ${meshModeLabel[tier]}.`))
  },

  ClickedToggleSwarmSeed: (model, { modelId, action }) => [
    begin(model, `seed:${modelId}`),
    ToggleDesktopSwarmSeed({ modelId, action }).as((error) => Msg.SettledToggleSwarmSeed({ modelId, action, error })),
  ],
  SettledToggleSwarmSeed: (model, { modelId, action, error }) => {
    const done = success(action === 'pause' ? 'Model seeding paused.' : 'Model seeding started.')
    // The topology is asked for after a failure too, not just after a success.
    return load(end(model, `seed:${modelId}`, error === null ? done : failure(error, 'warning')), 'topology')
  },

  ClickedSyncFleet: (model) => [
    begin(model, 'fleet'),
    UpdateEarnPrefs({}).as((answer) => Msg.SettledSyncFleet({ answer })),
  ],
  SettledSyncFleet: (model, { answer: { value, error } }) => {
    const ended = end(model, 'fleet', value ? success('Fleet preferences synced.') : failure(error))
    return load(set(ended, { network: set(ended.network, { fleetSynced: value !== undefined }) }), 'topology')
  },

  ClickedPairDevice: (model) => [
    begin(model, 'pair'),
    InitDesktopPair().as((answer) => Msg.SettledPairDevice({ answer })),
  ],
  SettledPairDevice: (model, { answer: { value, error } }) => {
    if (!value) return end(model, 'pair', failure(error))
    // The formatted code is preferred, and the plain one stands in when it is null or undefined.
    const pairingCode = value.formattedCode ?? value.code
    return set(end(model, 'pair', success('Pairing code ready.')), { network: set(model.network, { pairingCode }) })
  },
  DismissedPairingCode: (model) => set(model, { network: set(model.network, { pairingCode: null }) }),
}

/** The node that was looked at, or the first around the centre. */
function selectedIn({ nodes }: MeshTopology, { network }: MeshPageModel): string | null {
  const { selectedId } = network.graph
  // With a hub, `a` and `b`, a selected `b` stays selected across a reload; once `b` is gone, `a`
  // is taken. A lone hub is selected itself, and an empty list gives null.
  const shown = nodes.find(({ id }) => id === selectedId) ?? nodes.find(({ role }) => role !== 'hub') ?? nodes[0]
  return shown?.id ?? null
}
