/*
 * Holds the recovery dialog as a small state machine: a click sets `busy` and starts a command,
 * and the command's outcome returns as a Settled or LookedForKey message that updates the model.
 * Making a key first looks up whether the account has one, and asks before replacing it. A key
 * made or an unlock that worked is followed by a fresh status, so the line at the top catches up
 * by itself. The account comes from the props at each step, while the generated key lives in the
 * model until the dialog closes.
 */
import { component, type Inputs, type Next, set, tagged } from '#platform/page/index.ts'
import type { AccountInput } from '../../e2ee/devices/account-states.ts'
import type { Outcome } from '../../e2ee/devices/outcome.ts'
import {
  CopyAccountRecoveryKey,
  GenerateAccountRecoveryKey,
  LoadAccountRecoveryStatus,
  type RecoveryStatus,
  UnlockAccountRecoveryKey,
} from '../../e2ee/devices/recovery-commands.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { ModalDialog } from '../../ui/controls/modal-dialog.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { SteadyGroup } from '../../ui/primitives/steady-group.tsx'
import './recovery-modal.css'

/**
 * The opener decides through `open` whether the dialog shows. Closing clears what was shown and
 * raises `RequestedClose`, and the opener then changes the prop.
 */
export interface RecoveryModalShape {
  props: { open: boolean; accountId: string | null; signedIn?: boolean; isDesktop?: boolean }
  /**
   * The status fields lie flat in the model and mean something only when `loadedForAccount` is the
   * account in the props.
   */
  model: RecoveryStatus & {
    /** Whose status is known. */
    loadedForAccount: string | null
    /** As long as the dialog is open: nobody gets to see it again. */
    generatedKey: string | null
    /** The account has a key, which a new one would replace. */
    asksToReplace: boolean
    /**
     * Falls back to false with a new key, so that one starts out masked.
     */
    revealed: boolean
    copied: boolean
    unlockDraft: string
    /**
     * The operation under way. Its button shows as loading, and the buttons that start an
     * operation from the main rows are disabled until it is null again.
     */
    busy: 'status' | 'key' | 'unlock' | null
    notice: string | null
    error: string | null
  }
  messages: {
    Closed: {}
    ClickedRefreshStatus: {}
    /**
     * Carries the account that was asked about, since the props may name another one when the
     * answer arrives.
     */
    SettledStatus: { accountId: string; outcome: Outcome<RecoveryStatus> }
    ClickedGenerateKey: {}
    /**
     * The answer to the lookup before a key is made; unlike `SettledStatus` it doesn't update the
     * shown status.
     */
    LookedForKey: { outcome: Outcome<RecoveryStatus> }
    ClickedReplaceKey: {}
    SettledGenerateKey: { outcome: Outcome<{ recoveryKeyFormatted: string }> }
    ToggledReveal: {}
    ClickedCopyKey: {}
    SettledCopyKey: { copied: boolean }
    UpdatedUnlockDraft: { value: string }
    SubmittedUnlock: {}
    SettledUnlock: { outcome: Outcome<{}> }
  }
  events: { RequestedClose: {} }
}
type Model = RecoveryModalShape['model']
type Props = Inputs<RecoveryModalShape>
const Msg = tagged<RecoveryModalShape['messages']>()
const Event = tagged<RecoveryModalShape['events']>()

/**
 * Stands in until a status has been loaded.
 */
const unknownStatus: RecoveryStatus = { e2eeEnabled: false, isUnlocked: false, deviceCount: 0 }
/**
 * What closing the dialog wipes. The loaded status and `busy` aren't part of it: a command that is
 * under way still settles, and the status is there when the dialog opens again.
 */
const nothingShown = {
  generatedKey: null,
  asksToReplace: false,
  revealed: false,
  copied: false,
  unlockDraft: '',
  notice: null,
  error: null,
}

/**
 * Trims the id and gives null for a missing or blank one: `' acct_1 '` becomes `'acct_1'`, `' '`
 * becomes null. Without word from the opener, the person counts as signed in and not on the
 * desktop.
 */
const accountOf = ({ accountId, signedIn = true, isDesktop = false }: Props): AccountInput | null => {
  const trimmed = accountId?.trim()
  return trimmed ? { accountId: trimmed, signedIn, isDesktop } : null
}

/**
 * Gives null instead of a command without an account. It doesn't set `busy`; a caller that wants
 * the button to show the loading does that itself.
 */
const loadStatus = (account: AccountInput | null) =>
  account &&
  LoadAccountRecoveryStatus(account).as((outcome) => Msg.SettledStatus({ accountId: account.accountId ?? '', outcome }))

/**
 * The common end of the ways to a new key: a first key, a rotation and a confirmed replacement.
 * `copied` is reset here because it speaks of the key before.
 */
const generate = (model: Model, account: AccountInput | null): Next<RecoveryModalShape> => [
  set(model, { busy: 'key', asksToReplace: false, error: null, notice: null, copied: false }),
  account && GenerateAccountRecoveryKey(account).as((outcome) => Msg.SettledGenerateKey({ outcome })),
]

/** Where a person makes the recovery key of their account, copies it, and unlocks this device with it. */
export const AccountRecoveryModal = component<RecoveryModalShape>('AccountRecoveryModal', {
  init: () => ({ ...unknownStatus, ...nothingShown, loadedForAccount: null, busy: null }),
  update: {
    // The reset comes with the event in one step, so the key is gone from the model before the
    // opener reacts.
    Closed: (model) => [set(model, nothingShown), Event.RequestedClose()],
    // Also the way to a first status, as opening the dialog loads none by itself.
    ClickedRefreshStatus(model, _, props) {
      const account = accountOf(props)
      if (!account) return set(model, { error: 'Sign in to manage your recovery key.' })
      return [set(model, { busy: 'status', error: null, notice: null }), loadStatus(account)]
    },
    // A status that can't be had says nothing about the last one.
    SettledStatus(model, { accountId, outcome }) {
      // A status is also loaded after a new key or an unlock, without `busy` being set. If the
      // person starts an unlock meanwhile, `busy` is 'unlock' when that status arrives and has to
      // stay so, or the buttons would come free too early.
      const busy = model.busy === 'status' ? null : model.busy
      if (!outcome.ok) return set(model, { busy, error: outcome.message })
      const { e2eeEnabled, isUnlocked, deviceCount } = outcome
      return set(model, { busy, loadedForAccount: accountId, e2eeEnabled, isUnlocked, deviceCount, error: null })
    },
    // Looks up the status afresh instead of relying on the model, which may hold none, an old one
    // or that of another account.
    ClickedGenerateKey(model, _, props) {
      const account = accountOf(props)
      if (!account) return set(model, { error: 'Sign in to generate a recovery key.' })
      // With a key from this dialog at hand the button reads 'Rotate key', and the press replaces
      // it without lookup or question.
      if (model.generatedKey !== null) return generate(model, account)
      const asked = LoadAccountRecoveryStatus(account).as((outcome) => Msg.LookedForKey({ outcome }))
      return [set(model, { busy: 'key', error: null, notice: null }), asked]
    },
    // `busy` has been 'key' since the click. It ends here if the lookup failed or a question has
    // to be answered first; otherwise `generate` sets it again and it lasts until the key is
    // there.
    LookedForKey(model, { outcome }, props) {
      if (!outcome.ok) return set(model, { busy: null, error: outcome.message })
      const hasKey = outcome.e2eeEnabled && outcome.isUnlocked
      return hasKey ? set(model, { busy: null, asksToReplace: true }) : generate(model, accountOf(props))
    },
    // The answer to the question; no second lookup is made.
    ClickedReplaceKey: (model, _, props) => generate(model, accountOf(props)),
    // Also when the dialog was closed meanwhile: the key before this one opens nothing any more.
    SettledGenerateKey: (model, { outcome }, props) =>
      outcome.ok
        ? [
            set(model, {
              busy: null,
              generatedKey: outcome.recoveryKeyFormatted,
              revealed: false,
              error: null,
              notice: 'Recovery key created — store it offline outside chat.',
            }),
            loadStatus(accountOf(props)),
          ]
        : set(model, { busy: null, revealed: false, notice: null, error: outcome.message }),
    ToggledReveal: (model) => set(model, { revealed: !model.revealed }),
    // Copies the full key, also while it is masked on the screen.
    ClickedCopyKey: (model) =>
      model.generatedKey === null
        ? model
        : [model, CopyAccountRecoveryKey({ text: model.generatedKey }).as((copied) => Msg.SettledCopyKey({ copied }))],
    // A refused clipboard is told as a notice; the key stays, so the person can try again or
    // reveal it.
    SettledCopyKey: (model, { copied }) =>
      set(model, { copied, notice: copied ? 'Recovery key copied to clipboard.' : 'Clipboard unavailable.' }),
    // Typing takes away the error about the last attempt.
    UpdatedUnlockDraft: (model, { value }) => set(model, { unlockDraft: value, error: null }),
    SubmittedUnlock(model, _, props) {
      const [account, key] = [accountOf(props), model.unlockDraft.trim()]
      // The same conditions that disable the button, checked again here so that a submit that
      // comes another way starts no second command.
      if (!account || !key || model.busy) return model
      // The key goes out trimmed, while the draft stays as typed until it has been accepted.
      const asked = UnlockAccountRecoveryKey({ ...account, key }).as((outcome) => Msg.SettledUnlock({ outcome }))
      return [set(model, { busy: 'unlock', error: null, notice: null }), asked]
    },
    // Unlocked is shown at once, and the status loaded after it brings the new device count. A
    // refusal keeps the draft, so that one wrong character can be corrected.
    SettledUnlock: (model, { outcome }, props) =>
      outcome.ok
        ? [
            set(model, {
              busy: null,
              isUnlocked: true,
              unlockDraft: '',
              error: null,
              notice: 'Device unlocked with recovery key.',
            }),
            loadStatus(accountOf(props)),
          ]
        : set(model, { busy: null, notice: null, error: outcome.message }),
  },
  view({ model, props, send }) {
    const { busy, generatedKey, notice, error, unlockDraft } = model
    // Without an account the refresh button and the unlock form are left out and making a key is
    // disabled.
    const account = accountOf(props)
    return (
      <ModalDialog
        open={props.open}
        title="Recovery Key & Privacy"
        size="md"
        testId="account-recovery-modal"
        onClose={() => send(Msg.Closed())}
      >
        <div class="vx-recovery">
          <div class="vx-recovery-row">
            <StatusRing {...(model.isUnlocked ? { state: 'semantic', tone: 'ok' } : { state: 'idle' })} decorative />
            <span class="vx-recovery-status" data-testid="account-recovery-status">
              {statusLine(model, account)}
            </span>
            {account && (
              <Button
                color="secondary"
                variant="ghost"
                size="xs"
                disabled={busy !== null}
                loading={busy === 'status'}
                testId="account-recovery-refresh-btn"
                onClick={() => send(Msg.ClickedRefreshStatus())}
              >
                Check status
              </Button>
            )}
          </div>
          {error && <Alert color="danger" description={error} testId="account-recovery-error" />}
          {notice && <Alert color="success" description={notice} testId="account-recovery-notice" />}
          <p class="vx-recovery-caption">
            It unlocks the encryption keys of your account on another device, until you make a new one. Chats aren't
            encrypted with it.
          </p>
          {(generatedKey || isLockedHere(model, account)) && (
            <p class="vx-recovery-caption" data-testid="account-recovery-warning">
              Without this key, a passkey or an unlocked device, nobody can open the encryption keys of your account
              again, and neither can we. Your chats stay readable.
            </p>
          )}
          <p class="vx-recovery-caption">Recovery key — masked by default and excluded from chat</p>
          <code class="vx-recovery-key" data-testid="account-recovery-key-value">
            {model.revealed && generatedKey ? generatedKey : maskRecoveryKey(generatedKey)}
          </code>
          {model.asksToReplace && (
            <Alert
              color="warning"
              description="Your account has a recovery key already. A new one takes its place: what you have written down then opens nothing."
              actions={
                <SteadyGroup>
                  <Button size="xs" testId="account-recovery-replace-btn" onClick={() => send(Msg.ClickedReplaceKey())}>
                    Make a new one
                  </Button>
                </SteadyGroup>
              }
            />
          )}
          <div class="vx-recovery-row">
            <Button
              size="xs"
              disabled={busy !== null || !account}
              loading={busy === 'key'}
              testId="account-recovery-generate-btn"
              onClick={() => send(Msg.ClickedGenerateKey())}
            >
              {generatedKey ? 'Rotate key' : 'Generate recovery key'}
            </Button>
            {generatedKey && (
              <>
                <Button
                  color="secondary"
                  variant="ghost"
                  size="xs"
                  testId="account-recovery-reveal-btn"
                  onClick={() => send(Msg.ToggledReveal())}
                >
                  {model.revealed ? 'Hide' : 'Reveal'}
                </Button>
                <Button
                  color="secondary"
                  variant="ghost"
                  size="xs"
                  testId="account-recovery-copy-btn"
                  onClick={() => send(Msg.ClickedCopyKey())}
                >
                  {model.copied ? 'Copied' : 'Copy'}
                </Button>
              </>
            )}
          </div>
          {account && (
            <form
              class="vx-recovery-row"
              onSubmit={(event) => {
                // Without this the browser would submit the form itself and load the page anew.
                event.preventDefault()
                send(Msg.SubmittedUnlock())
              }}
            >
              <Input
                type="password"
                size="sm"
                value={unlockDraft}
                placeholder="Paste recovery key"
                ariaLabel="Recovery key"
                attrs={{ autocomplete: 'off' }}
                testId="account-recovery-unlock-input"
                onInput={(value) => send(Msg.UpdatedUnlockDraft({ value }))}
              />
              <Button
                type="submit"
                color="secondary"
                variant="outline"
                size="sm"
                disabled={busy !== null || !unlockDraft.trim()}
                loading={busy === 'unlock'}
                testId="account-recovery-unlock-btn"
              >
                Unlock
              </Button>
            </form>
          )}
        </div>
      </ModalDialog>
    )
  },
})

/**
 * True only with a status loaded for this very account; before that nothing is known, and no
 * warning is given.
 */
const isLockedHere = ({ loadedForAccount, isUnlocked, e2eeEnabled }: Model, account: AccountInput | null) =>
  account !== null && loadedForAccount === account.accountId && e2eeEnabled && !isUnlocked

/**
 * The first match decides, from no account over no status for it to unlocked, locked and not set
 * up. A count of 1 reads '1 active device', and 0 or 2 take the plural.
 */
function statusLine(model: Model, account: AccountInput | null): string {
  const { loadedForAccount, isUnlocked, e2eeEnabled, deviceCount } = model
  if (!account) return 'Sign in to manage device encryption.'
  if (loadedForAccount !== account.accountId) return 'Private recovery key stays outside chat transcripts'
  if (isUnlocked) {
    return `Encrypted sync unlocked · ${deviceCount} active ${deviceCount === 1 ? 'device' : 'devices'}`
  }
  return e2eeEnabled ? 'Encrypted sync locked on this device' : 'Recovery key ready to initialize'
}

/**
 * Up to this length the last four characters would be half of the key or more, so none are shown.
 */
const LONG_KEY = 8

/** Only the last characters of a key, so that one can tell two apart. */
export function maskRecoveryKey(key: string | null): string {
  // No key gives six covered groups of four.
  if (key === null) return Array(6).fill('••••').join('-')
  const trimmed = key.trim()
  // A key of 68 characters shows four covered groups and its last four characters. One of 8 is
  // covered whole, as three groups of eight; one of 9 already shows its end.
  return trimmed.length > LONG_KEY ? `${'••••-'.repeat(4)}${trimmed.slice(-4)}` : Array(3).fill('••••••••').join('-')
}
