/*
 * Keeps the lists of environments and hosts, and the choice among them, in `model.env`. A load
 * marks the state as loading and asks for the data; `EnvDataLoaded` then takes in the answer,
 * checks the choice against it and passes a changed choice on to the preferences and the host.
 * Live host lists and probe results go straight into the same state.
 */
import { set } from '#platform/page/index.ts'
import { same } from '#platform/page/same.ts'
import { mergeEnvironmentList } from '../../cloud/records/environments.ts'
import { isOfAccount } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppRequest } from '../model/app-shape.ts'
import { FetchAppEnvironments, ProbeAppLocalHost, SaveEnvironmentPrefs } from '../model/commands/environments.ts'
import { PostToHost } from '../model/commands/page.ts'
import { type EnvironmentChoice, type EnvironmentState, keepEnvironment, keepTarget } from '../model/environments.ts'
import type { EnvironmentMessages } from '../model/messages/environments.ts'
import { proposePrompt } from './submit-prompt.ts'

/** Where chats can run: environments of the cloud, and the person's machines. */
export const environmentHandlers: AppHandlers<EnvironmentMessages> = {
  EnvOpenedEnvironments: (model, _, { page }) => {
    const [chat, prefill] = proposePrompt(model, 'List my environments', page)
    const [next, load] = loadEnvironments(chat)
    return [next, prefill, load]
  },
  EnvRefreshedAll: loadEnvironments,
  EnvDataLoaded: (model, { environments: told, hosts, cachedRepos, error }) => {
    const { env } = model
    // A null list keeps the environments known so far, and below also leaves `activeEnvId` out of
    // `choice`.
    const environments = told ? mergeEnvironmentList(told) : env.environments
    // What couldn't be loaded says nothing against the choice.
    const choice: Partial<EnvironmentChoice> = {
      ...(told && { activeEnvId: keepEnvironment(env.activeEnvId, environments) }),
      ...(hosts && keepTarget(env, hosts)),
    }
    // An empty `cachedRepos` doesn't clear the known ones, unlike an empty `hosts`, which replaces
    // the list.
    const next = setEnv(model, {
      ...choice,
      loaded: true,
      loading: false,
      error,
      environments,
      hosts: hosts ?? env.hosts,
      cachedRepos: cachedRepos.length > 0 ? cachedRepos : env.cachedRepos,
    })
    // Requests go out only when the choice differs: if host "pc" is gone from `hosts`, the target
    // turns from desktop to cloud and both are sent.
    return [next, ...(same({ ...env, ...choice }, env) ? [] : rememberChoice(next.env))]
  },
  DesktopHostsLiveSynced: (model, { accountId, hosts }) =>
    isOfAccount(model, accountId) ? setEnv(model, { hosts, ...keepTarget(model.env, hosts) }) : model,

  EnvPresenceRefreshRequested: (model) => {
    const { localPairedOrigin: origin, loading } = model.env
    // A paired origin is probed even while a load runs or nobody is signed in, and no fetch goes
    // with it.
    if (origin) return [model, ProbeAppLocalHost({ origin })]
    return model.authState === 'signed_in' && !loading ? loadEnvironments(model) : model
  },
  // The pairing may have changed while the probe ran, so only an answer for the present origin
  // counts.
  EnvLocalHostProbed: (model, { origin, reachable }) =>
    origin === model.env.localPairedOrigin ? setEnv(model, { localPairedReachable: reachable }) : model,
}

const setEnv = (model: AppModel, changes: Partial<EnvironmentState>): AppModel =>
  set(model, { env: set(model.env, changes) })

/**
 * `loading` stays set until `EnvDataLoaded` arrives, and a presence refresh asks for no second
 * fetch until then.
 */
function loadEnvironments(model: AppModel): readonly [AppModel, AppRequest] {
  return [setEnv(model, { loading: true, error: null }), FetchAppEnvironments()]
}

/** For the next start, and for a host that runs chats elsewhere. */
const rememberChoice = ({ activeEnvId, activeTargetKind, activeDesktopHostId }: EnvironmentChoice) => [
  SaveEnvironmentPrefs({ activeEnvId, activeTargetKind, activeDesktopHostId }),
  PostToHost({
    method: 'setEnvironment',
    environmentId: activeEnvId,
    executionTarget: activeTargetKind,
    desktopHostId: activeDesktopHostId ?? '',
    desktopCwd: '',
  }),
]
