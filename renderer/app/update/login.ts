/*
 * Leads a person through signing in, by a code sent to their address or through the browser, and
 * through entering and leaving work without an account. `loginPendingAction` is the shared lock:
 * `pending` sets it, `failed` and the settled messages release it, and `ifIdle` ignores a click
 * while it is held. The code path runs from the address to the code screen and then to
 * verification, whose outcome hands the account to `enterAccount`.
 */
import { cancel, set } from '#platform/page/index.ts'
import { isValidLoginEmail } from '../../base/login-email.ts'
import type { LoginPendingAction } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import { StartAppMagicAuth, StartAppOAuth, VerifyAppMagicAuth } from '../model/commands/account.ts'
import { FocusComposer, FocusField, PostToHost } from '../model/commands/page.ts'
import { FetchLocalModelState } from '../model/commands/providers.ts'
import type { LoginMessages } from '../model/messages/login.ts'
import { enterAccount, enterLocalOnly } from './account.ts'

/** Signing in, and working without an account. While one request runs, no other is begun. */
export const loginHandlers: AppHandlers<LoginMessages> = {
  LoginEmailChanged: (model, { value }) => set(model, { loginEmail: value, loginError: null }),
  LoginCodeChanged: (model, { value }) => set(model, { loginCode: value, loginError: null }),

  LoginSubmittedEmail: ifIdle((model) => {
    // The address is kept as `loginSentEmail` when it is sent, so a resend or the check of the
    // code uses that one even if the field has been edited since.
    const email = plainEmail(model.loginEmail)
    if (!isValidLoginEmail(email)) return [failed(model, INVALID_EMAIL)]
    return [pending(set(model, { loginSentEmail: email }), 'email'), StartAppMagicAuth({ email })]
  }),
  LoginClickedResend: ifIdle((model) => {
    const email = plainEmail(model.loginSentEmail || model.loginEmail)
    // Without a usable address the person is led back to the screen where it can be typed.
    if (!isValidLoginEmail(email)) return [failed(set(model, { loginScreen: 'email' }), INVALID_EMAIL)]
    return [pending(model, 'resend'), StartAppMagicAuth({ email })]
  }),
  LoginMagicStartSettled: (model, { result }) => {
    if (!result.ok) return failed(model, result.message || 'Could not send log-in code. Try again.')
    const loginInfo = 'Enter the 6-digit code we emailed you.'
    const asksForCode = { loginScreen: 'code', loginCode: '', loginInfo } as const
    // `pending` clears the info line, so the new text has to be set after it.
    return [set(pending(model, 'none'), asksForCode), FocusField({ testId: 'login-code-input' })]
  },
  LoginSubmittedCode: ifIdle((model) => {
    // Persian and Arabic digits are turned into plain ones before other characters are removed, or
    // they would be lost. The code point of "١" is 1633 and that of "۱" is 1777; both leave 1 when
    // divided by 16.
    const code = plainDigits(model.loginCode)
    if (code.length < 4) return [failed(model, 'Enter the 6-digit verification code from your email.')]
    const email = plainEmail(model.loginSentEmail || model.loginEmail)
    return [pending(model, 'verify'), VerifyAppMagicAuth({ email, code })]
  }),
  LoginClickedChangeEmail: ifIdle(askForEmail),

  // Whoever closes the browser again tells nobody, so anything else can be done meanwhile.
  LoginClickedOAuth: ifIdle((model, { provider }) => {
    // A blank field gives no hint at all.
    const emailHint = model.loginEmail.trim() || undefined
    const next = set(pending(model, 'none'), { loginInfo: 'Go on in your browser.' })
    return [next, StartAppOAuth({ provider, emailHint })]
  }),
  LoginAuthSettled: (model, { result }) => {
    const { ok, cancelled, message, accountId, email, label } = result
    // This has to come before the check of `ok`, or giving up in the browser would be shown as an
    // error.
    if (cancelled) return pending(model, 'none')
    if (!ok) return failed(model, message || 'Log-in did not finish. Try again.')
    // An empty account id falls back to the known one, while an empty address or label is taken as
    // given; those fall back only when they are missing.
    return enterAccount(model, {
      accountId: accountId || model.authAccountId,
      email: email ?? model.authEmail,
      label: label ?? model.authLabel,
    })
  },

  LoginClickedUseLocally: (model, _, { page }) => {
    if (!page.desktop) return model
    // The first item is the new model and the rest are its requests. They are taken apart so that
    // the host is told before those requests go out.
    const [local, ...requests] = enterLocalOnly(model)
    return [
      set(local, { settingsOpen: false, activeView: 'chat', localModelHighlight: false }),
      PostToHost({ method: 'enterLocalOnly' }),
      ...requests,
      FetchLocalModelState(),
      FocusComposer({ force: true }),
    ]
  },
  RequestedSignInFromLocalOnly: (model) => {
    const [next, ...requests] = askForEmail(set(model, { authState: 'signed_out', authLabel: '' }))
    return [
      set(next, { settingsOpen: false, activeView: 'chat' }),
      PostToHost({ method: 'exitLocalOnly' }),
      ...requests,
    ]
  },
}

const INVALID_EMAIL = 'Enter a valid email address.'

/** Without what stands between them. Japanese keyboards type wide ones, Arabic and Persian ones their own. */
const plainDigits = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .replace(/\D/g, '')

const plainEmail = (text: string) => text.trim().toLowerCase()

/**
 * Clears the error and the info as well, so neither outlives the step that it belonged to.
 */
const pending = (model: AppModel, loginPendingAction: LoginPendingAction) =>
  set(model, { loginPendingAction, loginError: null, loginInfo: null })

const failed = (model: AppModel, loginError: string) =>
  set(model, { loginPendingAction: 'none', loginError, loginInfo: null })

function askForEmail(model: AppModel): AppStep {
  const asks = set(pending(model, 'none'), { loginScreen: 'email', loginCode: '' })
  return [asks, FocusField({ testId: 'login-email-input' })]
}

/** Whoever begins something has given up what they have begun in the browser. */
function ifIdle<Message>(handle: (model: AppModel, message: Message) => AppStep) {
  // A refused click returns the model alone and cancels nothing. Otherwise the cancelling goes
  // first: placed after the handler's requests, it would also end the browser login that
  // `LoginClickedOAuth` has just begun.
  return (model: AppModel, message: Message): AppStep => {
    if (model.loginPendingAction !== 'none') return [model]
    const [next, ...requests] = handle(model, message)
    return [next, cancel(StartAppOAuth), ...requests]
  }
}
