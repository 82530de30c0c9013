/*
 * Asks the host about local models, model providers and the Claude delegate, changes their
 * settings, and turns each reply into a settled message for the app. Provider replies run through
 * readers built by settledWith, so saving, clearing and probing yield the same shape. Local model
 * replies run through snapshotOf instead, and a failed trial gets a sentence of its own from
 * trialFailure. Failures are carried in the message's fields, not in the effect's error channel.
 */
import { Effect, Layer } from 'effect'
import { decodeLocalModelSnapshot } from '#shared/contracts/local-model.ts'
import {
  decodeClaudeDelegateStatus,
  decodeErgoStatus,
  decodeFireworksStatus,
  decodeSubqStatus,
} from '#shared/contracts/status.ts'
import { decodeTBenchTaskOptions } from '#shared/contracts/tbench.ts'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { decodeModelList } from '#shared/models/picker-models.ts'
import { askHost, callByName } from '../../host-bridge/ask-host.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import * as providers from '../model/commands/providers.ts'
import { AppMsg } from '../model/messages.ts'
import { decodeClaudeDelegateSettings } from '../model/providers.ts'

/** Models on this machine, servers and keys of the person's own, and delegates. */
export const providerCommands = Layer.mergeAll(
  providers.FetchLocalModelState.layer(() =>
    Effect.gen(function* () {
      // Without a desktop bridge there is no host to ask, and that counts as success with nothing
      // to show, not as an error.
      if (!hasDesktopBridge()) return AppMsg.LocalModelActionSettled({ ok: true, snapshot: null, error: null })
      const reply = yield* askHost('localModelGetState')
      // The general state is asked for only when the first reply holds no snapshot, which saves a
      // second round trip.
      const snapshot = snapshotOf(reply) ?? snapshotOf(yield* askHost('ideGetState'))
      // A snapshot from either reply outweighs a failure of the first one, so the error is then
      // null.
      const error = snapshot || reply.ok ? null : (trimmedTextOf(reply.error) ?? null)
      return AppMsg.LocalModelActionSettled({ ok: !error, snapshot, error })
    }),
  ),
  providers.RunLocalModelAction.layer(({ method, params, clearHfDraft, clearDriftmarkDraft }) =>
    Effect.map(callByName(method, { ...params }), (reply) => {
      // The person has closed the dialog that was to name a file.
      const isCancelled = reply.canceled === true
      // Only a qualifying run has its receipt read. Its verdict goes before the reply's own error,
      // since it says what the model can't do.
      const told = method === 'localModelQualify' ? trialFailure(recordOf(reply.receipt)) : undefined
      const failure = told ?? trimmedTextOf(reply.error) ?? `Local model action "${method}" failed.`
      // Closing the dialog settles as ok without an error, but the drafts are cleared only on a
      // real success, so what was typed survives a cancel.
      return AppMsg.LocalModelActionSettled({
        ok: reply.ok || isCancelled,
        snapshot: snapshotOf(reply),
        error: reply.ok || isCancelled ? null : failure,
        ...(reply.ok && { clearHfDraft, clearDriftmarkDraft }),
      })
    }),
  ),

  providers.SaveErgoEndpoint.layer((endpoint) =>
    Effect.map(askHost('ergoSetEndpoint', endpoint), (reply) =>
      AppMsg.ErgoActionSettled({
        ...ergo(reply),
        clearDraft: endpoint.apiKey !== undefined,
        savedUrl: endpoint.url,
      }),
    ),
  ),
  providers.ProbeErgoEndpoint.layer(() =>
    Effect.map(askHost('ergoGetStatus'), (reply) => AppMsg.ErgoActionSettled(ergo(reply))),
  ),

  providers.SaveSubqConfig.layer((config) =>
    Effect.map(askHost('subqSetConfig', config), (reply) =>
      AppMsg.SubqActionSettled({ ...subq(reply), clearDraft: true }),
    ),
  ),
  providers.ProbeSubqEndpoint.layer(() =>
    Effect.map(askHost('subqGetStatus'), (reply) => AppMsg.SubqActionSettled(subq(reply))),
  ),

  providers.SaveFireworksApiKey.layer((key) =>
    Effect.map(askHost('fireworksSetApiKey', key), (reply) => {
      // The draft goes only if the returned status says that a key is stored. When the status
      // can't be read, clearDraft is undefined and the typed key stays.
      const settled = fireworks(reply)
      return AppMsg.FireworksActionSettled({ ...settled, clearDraft: settled.status?.hasApiKey })
    }),
  ),
  providers.ClearFireworksApiKey.layer(() =>
    Effect.map(askHost('fireworksClearApiKey'), (reply) =>
      AppMsg.FireworksActionSettled({ ...fireworks(reply), clearDraft: true }),
    ),
  ),
  providers.ProbeFireworksEndpoint.layer(() =>
    Effect.map(askHost('fireworksGetStatus'), (reply) => AppMsg.FireworksActionSettled(fireworks(reply))),
  ),

  providers.SaveClaudeDelegateConfig.layer((config) =>
    Effect.map(askHost('delegateClaudeSetConfig', config), (reply) =>
      AppMsg.ClaudeDelegateActionSettled(claude(reply)),
    ),
  ),
  providers.SaveClaudeDelegateApiKey.layer((key) =>
    Effect.map(askHost('delegateClaudeSetApiKey', key), (reply) => {
      // As with Fireworks, the typed key is dropped only once the status reports a stored one.
      const settled = claude(reply)
      return AppMsg.ClaudeDelegateActionSettled({ ...settled, clearApiKeyDraft: settled.status?.hasApiKey })
    }),
  ),
  providers.ClearClaudeDelegateApiKey.layer(() =>
    Effect.map(askHost('delegateClaudeClearApiKey'), (reply) =>
      AppMsg.ClaudeDelegateActionSettled({ ...claude(reply), clearApiKeyDraft: true }),
    ),
  ),
  providers.FetchPracticeTasks.layer(() =>
    Effect.map(askHost('tbenchListTasks', {}), ({ tbenchTasks }) =>
      AppMsg.TBenchCatalogReceived({ tasks: decodeTBenchTaskOptions(tbenchTasks) }),
    ),
  ),
  providers.TestClaudeDelegate.layer(() =>
    Effect.map(askHost('delegateClaudeTest'), (reply) => AppMsg.ClaudeDelegateActionSettled(claude(reply))),
  ),
)

/** A snapshot stands in an answer of its own or beside other things. */
const snapshotOf = (reply: IdeInvokeResult) =>
  decodeLocalModelSnapshot(reply) ?? decodeLocalModelSnapshot(reply.localModel)

/**
 * These readers are made once, as the module loads. That works above settledWith because a
 * function declaration is hoisted, and the commands call them only later.
 */
const ergo = settledWith('ergoStatus', decodeErgoStatus)
const subq = settledWith('subqStatus', decodeSubqStatus)
const fireworks = settledWith('fireworksStatus', decodeFireworksStatus)
/**
 * Adds the delegate's preferences, which lie beside the status in the reply, so each delegate
 * message carries both.
 */
const claude = (reply: IdeInvokeResult) => ({
  ...settledWith('claudeDelegateStatus', decodeClaudeDelegateStatus)(reply),
  prefs: decodeClaudeDelegateSettings(reply.prefs),
})

/** Reads how an action went from the status in the answer, or from the answer's own failure. */
function settledWith<Status extends { error: string | null }>(
  field: string,
  decode: (value: unknown) => Status | null,
) {
  return (reply: IdeInvokeResult) => {
    // The field is read whether or not the reply is ok, so a refused action can still bring a
    // fresh status.
    const status = decode(reply[field])
    const failure = reply.ok ? null : (trimmedTextOf(reply.error) ?? null)
    // The status's own error goes before the reply's. So ok can be true while error is filled: the
    // host has answered, but the status it tells of has a problem.
    return { ok: reply.ok, status, models: decodeModelList(reply.models), error: status?.error ?? failure }
  }
}

/** What a model that has failed its trial can't do, by the first failed test. */
const trialFailures: Readonly<Record<string, string>> = {
  P1: "This model doesn't do as it's told, so agents can't work with it.",
  P2: "This model can't call tools, so agents can't work with it.",
  P3: "This model doesn't heed what tools answer, so agents can't work with it.",
}

/**
 * Gives undefined when no probe has failed, and the caller then falls back on the reply's error.
 */
function trialFailure(receipt: JsonRecord | undefined): string | undefined {
  // The first failure in the receipt's order decides; later ones are not told.
  const [failed] = listOf(receipt?.probes, recordOf).filter(({ status }) => status === 'fail')
  if (!failed) return undefined
  // Without an answer nothing is known of the model.
  const hasAnswered = !/_http_error$|timeout/.test(textOf(failed.failureCode) ?? '')
  // A failed P2 normally gives the sentence about calling tools. With a failure code that ends in
  // "_http_error" or contains "timeout", or with an id that isn't in the table, it gives the
  // sentence about an unfinished trial.
  return (hasAnswered && trialFailures[textOf(failed.id) ?? '']) || "This model hasn't finished its trial. Try again."
}
