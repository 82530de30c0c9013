/*
 * Draws the settings fold for Claude Code and turns what the person does there into messages.
 * `status` tells how the delegate stands, while `model` holds the drafts, the chosen modes, the
 * error and the busy flag; the section itself keeps nothing. Typing in a text field only sends its
 * new draft, which comes back through `model`. `stateOf` sums the status up in the ring and short
 * text that the fold is given.
 */
import type { ClaudeDelegateStatus } from '#shared/contracts/status.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { Choice } from './choice.tsx'
import { KeyForm } from './key-form.tsx'
import type { ProviderState } from './provider-forms.ts'
import { SettingsField, SettingsFold } from './settings-fold.tsx'
import { SpokenOutcome } from './spoken-outcome.tsx'

export interface ClaudeSectionProps {
  readonly model: AppModel
  readonly status: ClaudeDelegateStatus
  readonly onMessage: (message: AppMsg) => void
}

/** The coding agent that Agent Tavik can hand a task to. Switches act at once, the fields below them when saved. */
export const ClaudeSection = ({ model, status, onMessage }: ClaudeSectionProps) => {
  // One flag for the whole section: it disables the switches, the choices and Test, and shows Save
  // as loading. The three text fields of the form don't get it, so their drafts can still change
  // meanwhile.
  const busy = model.claudeDelegateActionBusy
  const state = stateOf(status)
  return (
    <SettingsFold
      id="provider-claude-code"
      openIds={model.settingsAdvancedOpen}
      name="Claude Code"
      ring={state.ring}
      state={state.text}
      testId="app-settings-claude-delegate"
      onMessage={onMessage}
    >
      <SettingsField label="Hand tasks to it">
        <SwitchControl
          checked={status.enabled}
          disabled={busy}
          ariaLabel="Hand tasks to Claude Code"
          onCheckedChange={(enabled) => onMessage(AppMsg.ClaudeDelegateToggledEnabled({ enabled }))}
        />
      </SettingsField>
      <SettingsField label="Sign-in">
        <Choice
          label="Sign-in"
          value={status.authMode}
          options={[
            ['local_cli', 'Of the installed program'],
            ['api_key', 'API key'],
          ]}
          disabled={busy}
          onChange={(authMode) => onMessage(AppMsg.ClaudeDelegateAuthModeSelected({ authMode }))}
        />
      </SettingsField>
      {status.authMode === 'api_key' && (
        <KeyForm
          label="API key"
          draft={model.claudeDelegateApiKeyDraft}
          isSaved={status.hasApiKey}
          busy={busy}
          onInput={(value) => onMessage(AppMsg.ClaudeDelegateApiKeyDraftChanged({ value }))}
          onSave={() => onMessage(AppMsg.ClaudeDelegateClickedSaveApiKey())}
          onClear={() => onMessage(AppMsg.ClaudeDelegateClickedClearApiKey())}
        />
      )}
      <SettingsField label="Changes">
        <Choice
          label="Changes"
          value={model.claudeDelegatePermissionMode}
          options={[
            ['default', 'Ask'],
            ['acceptEdits', 'Accept edits'],
            ['plan', 'Only plan'],
          ]}
          disabled={busy}
          onChange={(permissionMode) => onMessage(AppMsg.ClaudeDelegatePermissionModeSelected({ permissionMode }))}
        />
      </SettingsField>
      <SettingsField label="Work in a copy of the project">
        <SwitchControl
          checked={model.claudeDelegateWorktreeByDefault}
          disabled={busy}
          ariaLabel="Work in a copy of the project"
          onCheckedChange={(worktreeByDefault) =>
            onMessage(AppMsg.ClaudeDelegateToggledWorktreeDefault({ worktreeByDefault }))
          }
        />
      </SettingsField>
      <form
        onSubmit={(event) => {
          // Enter in a field submits the form too. Without this the browser would then load the
          // page anew.
          event.preventDefault()
          // Carries no values, as each field has already sent its draft to the model. A new field
          // needs a draft message of its own, or saving won't know of it.
          onMessage(AppMsg.ClaudeDelegateClickedSaveConfig())
        }}
      >
        <SettingsField label="Program">
          <Input
            value={model.claudeDelegateBinaryPathDraft}
            placeholder={status.binaryPath ?? 'Found by itself'}
            ariaLabel="Path of the program"
            onInput={(value) => onMessage(AppMsg.ClaudeDelegateBinaryPathDraftChanged({ value }))}
          />
        </SettingsField>
        <SettingsField label="Model">
          <Input
            value={model.claudeDelegateModelDraft}
            placeholder="Its own choice"
            ariaLabel="Model"
            onInput={(value) => onMessage(AppMsg.ClaudeDelegateModelDraftChanged({ value }))}
          />
        </SettingsField>
        <SettingsField label="Most to spend on a task">
          <Input
            value={model.claudeDelegateMaxBudgetDraft}
            startAdornment="$"
            ariaLabel="Most to spend on a task, in US dollars"
            attrs={{ inputMode: 'decimal' }}
            onInput={(value) => onMessage(AppMsg.ClaudeDelegateBudgetDraftChanged({ value }))}
          />
        </SettingsField>
        {model.claudeDelegateError && <Alert color="danger" description={model.claudeDelegateError} />}
        <SpokenOutcome busy={busy} failed={model.claudeDelegateError !== null} text="Saved" />
        <div class="vx-settings-actions">
          <Button
            color="secondary"
            variant="ghost"
            size="sm"
            disabled={busy}
            onClick={() => onMessage(AppMsg.ClaudeDelegateClickedTest())}
          >
            Test
          </Button>
          <Button type="submit" size="sm" loading={busy}>
            Save
          </Button>
        </div>
      </form>
    </SettingsFold>
  )
}

/**
 * The first case that holds wins, so their order matters: being off hides the rest, and running
 * tasks hide whether it is ready. With `enabled` true, `activeRuns` 2 and `ready` false it reads
 * '2 at work', not 'Not ready'.
 */
function stateOf(status: ClaudeDelegateStatus): ProviderState {
  const { activeRuns, binaryPath, checkedAtMs, configured, detectedVersion, enabled, ready } = status
  if (!enabled) return { ring: { state: 'idle' }, text: 'Off' }
  if (activeRuns > 0) return { ring: { state: 'working' }, text: `${activeRuns} at work` }
  // `filter(Boolean)` drops a version that isn't known, so that no separator is left dangling:
  // 'Ready · 1.2' with one, plain 'Ready' without.
  if (ready)
    return { ring: { state: 'semantic', tone: 'ok' }, text: ['Ready', detectedVersion].filter(Boolean).join(' · ') }
  // A missing path counts only once `checkedAtMs` is above 0. With 0 and no path, the text comes
  // from `configured` instead, so nobody reads 'Not installed' on the strength of a check that has
  // no time yet.
  const isMissing = checkedAtMs > 0 && !binaryPath
  // Not being installed goes before the sign-in: with `checkedAtMs` 5, no path and `configured`
  // false it reads 'Not installed'. If the path is there, the same status reads 'Needs a sign-in'.
  const text = isMissing ? 'Not installed' : configured ? 'Not ready' : 'Needs a sign-in'
  return { ring: { state: 'semantic', tone: 'warn' }, text }
}
