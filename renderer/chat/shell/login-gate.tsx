/*
 * Draws the login screen from the app model and turns what the person does into messages; it keeps
 * no state of its own. loginScreen chooses between the form for the address and the one for the
 * code, and both go through the same Form, Field and busy helpers. loginPendingAction ties them
 * together: while it is not 'none', fields are read-only and the buttons are disabled. Typed text
 * goes to the model with each input and comes back as the field's value, so the submit messages
 * carry no text.
 */
import type { ComponentChildren } from 'preact'
import { Port, port } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Input, type InputProps } from '../../ui/controls/input.tsx'
import { LogoMark } from '../../ui/icons/logo-mark.tsx'
import { AppleMark, GoogleMark } from '../../ui/icons/provider-marks.tsx'
import { Button, type ButtonProps } from '../../ui/primitives/button.tsx'
import './login-gate.css'

export interface LoginGateProps {
  readonly model: AppModel
  /** On the desktop one can work without an account. */
  readonly desktop: boolean
  readonly onMessage: (message: AppMsg) => void
}

/** What a person sees who is neither signed in nor works locally. */
export const LoginGate = (props: LoginGateProps) => {
  const { loginError, loginPendingAction, loginScreen, sessionHasEnded } = props.model
  // A message from the model goes before the notice about the session. With neither, this is false
  // or empty and no info is drawn; loginError, when there is one, takes the place of both.
  const loginInfo = props.model.loginInfo ?? (sessionHasEnded && 'Your session has ended.')
  // Rules the button and Escape alike: false in the browser, and on the desktop while a request
  // runs. A session that has ended blocks only Escape, so the button still works then.
  const canWorkLocally = props.desktop && loginPendingAction === 'none'
  const workLocally = () => props.onMessage(AppMsg.LoginClickedUseLocally())
  return (
    // Without the account its chats are hidden: after a session that ended by itself, a slip shouldn't do that.
    <Port of={EscapeKey} on={() => canWorkLocally && !sessionHasEnded && workLocally()}>
      <main class="lw-gate" data-testid="app-login-gate">
        <div class="lw-box">
          <div class="lw-brand" data-testid="login-brand">
            <LogoMark variant="glyph" size={28} />
          </div>
          <h1 data-testid="login-title">{loginScreen === 'code' ? 'Enter code' : 'Log in'}</h1>
          {loginError ? (
            <Alert color="danger" description={loginError} testId="login-error" />
          ) : (
            loginInfo && <Alert color="info" description={loginInfo} testId="login-info" />
          )}
          {loginScreen === 'code' ? <CodeForm key="code" {...props} /> : <EmailForm key="email" {...props} />}
          {props.desktop && (
            <Button
              color="secondary"
              variant="ghost"
              size="sm"
              disabled={!canWorkLocally}
              testId="app-local-only-btn"
              onClick={workLocally}
            >
              Use local
            </Button>
          )}
        </div>
      </main>
    </Port>
  )
}

/** What is typed stays, so a field needn't be left first. */
const EscapeKey = port<'pressed'>('chat/EscapeKey', (_, __, emit) => {
  // Escape during composition belongs to the input method, which uses it to drop unfinished text.
  // The listener sits on the window and hears the key after the elements inside have, so one that
  // has used it up can say so with preventDefault.
  const hear = ({ defaultPrevented, isComposing, key }: KeyboardEvent) => {
    if (key === 'Escape' && !isComposing && !defaultPrevented) emit('pressed')
  }
  window.addEventListener('keydown', hear)
  // Removal needs the very function that was added; without it, Escape would go on emitting after
  // the gate is gone.
  return { detach: () => window.removeEventListener('keydown', hear) }
})

/**
 * Pending decides how each button looks. With 'email', the submit button is disabled and shows
 * that it loads, while those of Google and Apple are only disabled. With an action other than
 * 'email' or 'none', all three are disabled and none shows loading.
 */
const EmailForm = ({ model, onMessage }: LoginGateProps) => {
  const pending = model.loginPendingAction
  return (
    <Form onSubmit={() => onMessage(AppMsg.LoginSubmittedEmail())}>
      <WideButton
        variant="outline"
        testId="login-oauth-google"
        disabled={pending !== 'none'}
        onClick={() => onMessage(AppMsg.LoginClickedOAuth({ provider: 'GoogleOAuth' }))}
      >
        <GoogleMark />
        Continue with Google
      </WideButton>
      <WideButton
        variant="outline"
        testId="login-oauth-apple"
        disabled={pending !== 'none'}
        onClick={() => onMessage(AppMsg.LoginClickedOAuth({ provider: 'AppleOAuth' }))}
      >
        <AppleMark />
        Continue with Apple
      </WideButton>
      <div class="lw-or">or</div>
      <Field
        model={model}
        type="email"
        name="email"
        value={model.loginEmail}
        placeholder="Email"
        ariaLabel="Email address"
        testId="login-email-input"
        attrs={{ autocomplete: 'email', inputMode: 'email' }}
        onInput={(value) => onMessage(AppMsg.LoginEmailChanged({ value }))}
      />
      <WideButton type="submit" testId="login-submit-email" {...busy(pending, 'email')}>
        Continue
      </WideButton>
    </Form>
  )
}

/**
 * Two of the buttons have a pending action of their own, 'verify' and 'resend'. While a code is
 * sent again, the resend button shows loading and Verify is merely disabled; changing the address
 * has to wait in both cases. The line with the address is left out when loginSentEmail is empty.
 */
const CodeForm = ({ model, onMessage }: LoginGateProps) => {
  const pending = model.loginPendingAction
  return (
    <Form onSubmit={() => onMessage(AppMsg.LoginSubmittedCode())}>
      {model.loginSentEmail && <p class="lw-sent">Sent to {model.loginSentEmail}</p>}
      <Field
        model={model}
        name="code"
        value={model.loginCode}
        placeholder="6-digit code"
        ariaLabel="6-digit code"
        testId="login-code-input"
        attrs={{ autocomplete: 'one-time-code', inputMode: 'numeric' }}
        onInput={(value) => onMessage(AppMsg.LoginCodeChanged({ value }))}
      />
      <WideButton type="submit" testId="login-submit-code" {...busy(pending, 'verify')}>
        Verify
      </WideButton>
      <div class="lw-more">
        <Button
          color="secondary"
          variant="ghost"
          size="sm"
          testId="login-resend-btn"
          {...busy(pending, 'resend')}
          onClick={() => onMessage(AppMsg.LoginClickedResend())}
        >
          Resend code
        </Button>
        <Button
          color="secondary"
          variant="ghost"
          size="sm"
          disabled={pending !== 'none'}
          testId="login-change-email-btn"
          onClick={() => onMessage(AppMsg.LoginClickedChangeEmail())}
        >
          Change email
        </Button>
      </div>
    </Form>
  )
}

const Form = ({ onSubmit, children }: { onSubmit: () => void; children: ComponentChildren }) => (
  <form
    class="lw-form"
    noValidate // the program tells what is wrong
    onSubmit={(event) => {
      // Otherwise the browser would send the form itself and load the page anew, and the state of
      // the program would be lost.
      event.preventDefault()
      onSubmit()
    }}
  >
    {children}
  </form>
)

/** A disabled field would lose the focus, and a wrong code is best typed again at once. */
const Field = ({ model, ...props }: InputProps & { model: AppModel }) => (
  <Input size="lg" invalid={model.loginError !== null} readOnly={model.loginPendingAction !== 'none'} {...props} />
)

/**
 * The caller's props come last, so they can override the size and the full width.
 */
const WideButton = (props: ButtonProps) => <Button size="lg" block {...props} />

/** While one request runs, nothing else can be done, and its button says so. */
const busy = (pending: AppModel['loginPendingAction'], own: AppModel['loginPendingAction']) => ({
  disabled: pending !== 'none',
  loading: pending === own,
})
