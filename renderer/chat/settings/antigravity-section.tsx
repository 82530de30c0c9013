/*
 * Shows and changes the settings of the Antigravity agent. The state comes in two ways: with the
 * answers to requests made here, and with changes announced from outside. Requests run through one
 * message, `Asked`, which carries the command and the place where its outcome is to be shown;
 * `Answered` then ends `busy` and takes over the new state. What has been typed is kept apart from
 * the saved config, so an incoming state doesn't overwrite it.
 */
import { component, once, type Run, set, tagged } from '#platform/page/index.ts'
import type { AntigravityDelegateStatus, AntigravityQuotaBucket } from '#shared/contracts/antigravity-status.ts'
import type { AntigravityDelegateConfig } from '#shared/ipc/calls/antigravity-delegate.ts'
import type { AppMsg } from '../../app/model/messages.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import {
  type AntigravityAnswer,
  type AntigravityState,
  antigravityChanged,
  askAntigravity,
} from '../commands/antigravity-commands.ts'
import { AntigravitySignIn } from './antigravity-sign-in.tsx'
import type { ProviderState } from './provider-forms.ts'
import { SettingsField, SettingsFold } from './settings-fold.tsx'
import { SpokenOutcome } from './spoken-outcome.tsx'

/**
 * The two spots of the fold where an alert can stand: under the sign-in or by the program's path.
 */
type Place = 'sign-in' | 'program'

interface Typed {
  readonly binaryPath?: string
  /** A key, a project or a code. */
  readonly signIn?: string
}

interface AntigravityShape {
  props: { openIds: readonly string[] }
  model: {
    readonly state: AntigravityState | null
    readonly busy: boolean
    readonly error: string
    /** What the person has asked for last, where they also look for its end. */
    readonly place: Place
    /** What the person has typed and not saved; undefined where they have left it. */
    readonly typed: Typed
  }
  messages: {
    /**
     * A state that nobody here has asked for.
     */
    Told: { state: AntigravityState }
    /**
     * The command travels in the message, so one handler starts the first status request, the
     * saves, the test, the install and the sign-in.
     */
    Asked: { ask: Run<AntigravityAnswer>; place: Place }
    Answered: { answer: AntigravityAnswer }
    Typed: { typed: Typed }
    /**
     * An app message from the fold, passed on as it is; this component doesn't hold which folds
     * are open, but gets it in `openIds`.
     */
    Toggled: { message: AppMsg }
  }
  events: { Toggled: { message: AppMsg } }
}
const Msg = tagged<AntigravityShape['messages']>()
const Event = tagged<AntigravityShape['events']>()

/** The label of the empty value, which a select shows as nothing chosen. */
const OWN_CHOICE = 'Its own choice'

/** The coding agent of this name. Everything but the path acts at once. */
export const AntigravitySection = component<AntigravityShape>('AntigravitySection', {
  init: () => ({ state: null, busy: false, error: '', place: 'program', typed: {} }),
  // One request brings the first state, and the subscription keeps it current afterwards.
  subscriptions: () => [
    once(
      'settings/FirstAntigravity',
      Msg.Asked({ ask: askAntigravity('delegateAntigravityGetStatus', {}), place: 'program' }),
    ),
    antigravityChanged().as((state) => Msg.Told({ state })),
  ],
  update: {
    // Leaves `busy` and `error` alone: a change that arrives during a request doesn't end that
    // request.
    Told: (model, { state }) => set(model, { state }),
    // Clears the last error and moves the place along, so an old alert doesn't stay in the other
    // spot.
    Asked: (model, { ask, place }) => [
      set(model, { busy: true, error: '', place }),
      ask.as((answer) => Msg.Answered({ answer })),
    ],
    Answered: (model, { answer: { error, state } }) => {
      // What was refused can be sent again.
      const isTaken = model.place === 'sign-in' && !error
      // A sign-in that was taken empties its field, since a used code or key has no more business
      // there. The typed path isn't touched.
      const typed = isTaken ? { ...model.typed, signIn: '' } : model.typed
      // An answer without a state, as a failure may be, keeps the last known one.
      return set(model, { busy: false, error, state: state ?? model.state, typed })
    },
    // Merged field by field: typing a code leaves a path that hasn't been saved in place.
    Typed: (model, { typed }) => set(model, { typed: { ...model.typed, ...typed } }),
    Toggled: (model, { message }) => [model, Event.Toggled({ message })],
  },
  view: ({ model, props, send }) => {
    const { busy, error, place, state, typed } = model
    // Shared by the placeholder and the full fold, so both are the same entry with the same id.
    const fold = {
      id: 'provider-antigravity',
      name: 'Antigravity',
      testId: 'app-settings-antigravity-delegate',
      onMessage: (message: AppMsg) => send(Msg.Toggled({ message })),
    }
    // Until the first state is there the fold is held closed, and a first request that failed puts
    // its error where 'Checking' stood.
    if (!state) {
      // The row keeps its place, or what stands below would move away under the pointer.
      return (
        <SettingsFold {...fold} openIds={[]} ring={{ state: 'idle' }} state={error || 'Checking'}>
          {null}
        </SettingsFold>
      )
    }
    const { config, status } = state
    const { ring, text } = stateOf(status)
    // For everything but the sign-in, which asks with a place of its own.
    const ask = (ask: Run<AntigravityAnswer>) => send(Msg.Asked({ ask, place: 'program' }))
    // Sends just the fields that changed, not the whole config.
    const save = (config: Partial<AntigravityDelegateConfig>) =>
      ask(askAntigravity('delegateAntigravitySetConfig', config))
    // Saves on the switch itself; `change` turns the new position into the one config field it
    // stands for. The switch shows what the state says, so it follows the answer and not the
    // click.
    const toggle = (
      label: string,
      checked: boolean,
      change: (checked: boolean) => Partial<AntigravityDelegateConfig>,
    ) => (
      <SettingsField label={label}>
        <SwitchControl
          checked={checked}
          disabled={busy}
          ariaLabel={`${label} (Antigravity)`}
          onCheckedChange={(checked) => save(change(checked))}
        />
      </SettingsField>
    )
    // The typed path wins as long as there is one. `??` falls back only on a missing value, so a
    // field that the person has cleared stays cleared instead of filling up again.
    const path = typed.binaryPath ?? config.binaryPath
    // The error of the last request goes before the one in the status. It is shown at the place of
    // that request.
    const problem = error || status.error
    const alert = problem && <Alert color="danger" description={problem} />
    return (
      <SettingsFold {...fold} openIds={props.openIds} ring={ring} state={text}>
        {toggle('Hand tasks to it', status.enabled, (enabled) => ({ enabled }))}
        {status.enabled && (
          <Alert
            color="info"
            description="It also follows settings and hooks that it finds in a project. Hand it only projects that you trust."
          />
        )}
        <AntigravitySignIn
          status={status}
          config={config}
          busy={busy}
          failed={error !== ''}
          typed={typed.signIn ?? ''}
          onInput={(value) => send(Msg.Typed({ typed: { signIn: value } }))}
          onAsk={(ask) => send(Msg.Asked({ ask, place: 'sign-in' }))}
        />
        {place === 'sign-in' && alert}
        <SettingsField label="Model">
          <SelectControl
            value={config.model}
            items={withChosen(
              [
                { value: '', label: OWN_CHOICE },
                ...status.availableModels.map(({ id, label }) => ({ value: id, label })),
              ],
              config.model,
            )}
            disabled={busy}
            placeholder={OWN_CHOICE}
            ariaLabel="Model of Antigravity"
            onPicked={({ value }) => save({ model: value })}
          />
        </SettingsField>
        <SettingsField label="Effort">
          <SelectControl
            value={config.effort}
            items={efforts}
            disabled={busy}
            placeholder={OWN_CHOICE}
            ariaLabel="Effort of Antigravity"
            onPicked={({ value }) => save({ effort: efforts.find((effort) => effort.value === value)?.value })}
          />
        </SettingsField>
        <SettingsField label="Changes">
          <SelectControl
            value={config.executionMode}
            items={modes}
            disabled={busy}
            ariaLabel="Changes by Antigravity"
            onPicked={({ value }) => save({ executionMode: modes.find((mode) => mode.value === value)?.value })}
          />
        </SettingsField>
        {toggle('Work in a copy of the project', config.worktreeByDefault, (worktreeByDefault) => ({
          worktreeByDefault,
        }))}
        {toggle(
          'Go on when a usage limit has passed',
          config.autoResumeAfterUsageLimit,
          (autoResumeAfterUsageLimit) => ({ autoResumeAfterUsageLimit }),
        )}
        <form
          onSubmit={(event) => {
            // Keeps the browser from submitting the form itself, which would load the page anew.
            event.preventDefault()
            // The path is the one setting that waits for a button, as a half-typed path would be
            // of no use.
            save({ binaryPath: path.trim() })
          }}
        >
          <SettingsField label="Program">
            <Input
              value={path}
              placeholder={status.binaryPath ?? 'Found by itself'}
              ariaLabel="Path of Antigravity's program"
              onInput={(value) => send(Msg.Typed({ typed: { binaryPath: value } }))}
            />
          </SettingsField>
          {place === 'program' && alert}
          <SpokenOutcome busy={busy} failed={error !== ''} text="Saved" />
          <div class="vx-settings-actions">
            {(!status.installed || canUpdate(status)) && (
              <Button
                color="secondary"
                variant="outline"
                size="sm"
                disabled={busy}
                loading={status.installInProgress}
                onClick={() => ask(askAntigravity('delegateAntigravityInstallCli', {}))}
              >
                {status.installed ? 'Update' : 'Install'}
                {status.installPercent !== undefined && ` · ${status.installPercent} %`}
              </Button>
            )}
            <Button
              color="secondary"
              variant="ghost"
              size="sm"
              disabled={busy}
              onClick={() => ask(askAntigravity('delegateAntigravityTest', {}))}
            >
              Test
            </Button>
            <Button type="submit" size="sm" disabled={busy} loading={busy && place === 'program'}>
              Save
            </Button>
          </div>
        </form>
      </SettingsFold>
    )
  },
})

/**
 * Being constant, the list also gives the exact type of a value: a picked string is looked up here
 * before it is saved, and one that isn't in the list becomes undefined.
 */
const efforts = [
  { value: '', label: OWN_CHOICE },
  { value: 'low', label: 'Low' },
  { value: 'medium', label: 'Medium' },
  { value: 'high', label: 'High' },
  { value: 'xhigh', label: 'Very high' },
  { value: 'max', label: 'Highest' },
] as const

/**
 * Looked up in the same way when picked. There is no entry for the agent's own choice, and so no
 * placeholder either.
 */
const modes = [
  { value: 'default', label: 'Ask' },
  { value: 'accept-edits', label: 'Accept edits' },
  { value: 'auto', label: 'Decide by itself' },
  { value: 'plan', label: 'Only plan' },
] as const

/** Models are known only after a first run. */
const withChosen = (items: readonly { value: string; label: string }[], chosen: string) =>
  items.some(({ value }) => value === chosen) ? items : [...items, { value: chosen, label: chosen }]

/** Not the one that the person has chosen, nor while nobody says where there is a newer one. */
const canUpdate = ({ binarySource, latestAvailableVersion, minVersionMet }: AntigravityDelegateStatus) =>
  !minVersionMet && binarySource !== 'custom' && latestAvailableVersion !== null

/**
 * Sums up the status for the head of the fold. The first match decides, so the order matters:
 * being off hides the rest, and 2 active runs read '2 at work' even if something else is amiss.
 */
function stateOf(status: AntigravityDelegateStatus): ProviderState {
  const { access, activeRuns, configured, detectedVersion, enabled, installed, ready } = status
  if (!enabled) return { ring: { state: 'idle' }, text: 'Off' }
  if (activeRuns > 0) return { ring: { state: 'working' }, text: `${activeRuns} at work` }
  if (ready && access !== 'refused') {
    // Facts that are missing drop out with their separator: with no tier name and a quota of 0.25
    // it reads 'Ready', the version and '25 % left'.
    const facts = ['Ready', detectedVersion, status.tierName, quotaLeft(status.quotaBuckets)]
    return { ring: { state: 'semantic', tone: 'ok' }, text: facts.filter(Boolean).join(' · ') }
  }
  // Installed and configured but not ready is 'Not ready'. What remains needs a sign-in, including
  // an agent that is ready but whose access was refused.
  const text = !installed ? 'Not installed' : configured && !ready ? 'Not ready' : 'Needs a sign-in'
  return { ring: { state: 'semantic', tone: 'warn' }, text }
}

/** Of what runs out first. */
function quotaLeft(buckets: readonly AntigravityQuotaBucket[]): string {
  // A disabled bucket counts as used up, whatever fraction it reports.
  const left = buckets.map(({ disabled, remainingFraction }) => (disabled ? 0 : remainingFraction))
  // The smallest share counts: 0.8 and 0.25 give '25 % left'. Without buckets `Math.min` would
  // give Infinity, so that case yields an empty text, which the caller filters out.
  return left.length > 0 ? `${Math.round(Math.min(...left) * 100)} % left` : ''
}
