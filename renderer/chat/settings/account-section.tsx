/*
 * Draws the account part of the settings in one of two forms, chosen by the auth state. Signed in,
 * it has rows for the person, the credits and GitHub; otherwise a single row tells whether the
 * cloud is out of reach or the work is local. It keeps no state: buttons send app messages, and
 * the model brings back the result.
 */
import { canLogOut } from '../../app/model/account.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatUsdMicros } from '../../base/format.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { AppPartProps } from '../shell/app-part.ts'

/** Who is signed in, and what they can spend. */
export const AccountSection = ({ model, onMessage }: AppPartProps) => {
  // Made once for both forms; the first shows it only where `canLogOut` agrees, and offers to log
  // in otherwise.
  const logOut = (
    <Button color="secondary" variant="outline" size="sm" onClick={() => onMessage(AppMsg.RequestedLogout())}>
      Log out
    </Button>
  )
  // Takes in whatever isn't plainly signed in, so the rows below can count on an account.
  if (model.authState !== 'signed_in') {
    // An awaited account means that the person has one which can't be reached now. That goes
    // before the hint that someone is still logged in.
    const isAwaited = model.awaitedAccountId !== ''
    const { loggedInEmail } = model
    return (
      <SettingsSection
        title="Account"
        testId="app-settings-account"
        rows={
          <Row
            size="settings"
            title={isAwaited ? 'The cloud can’t be reached' : 'Working on this machine'}
            subtitle={
              isAwaited
                ? 'Your account will have what is said meanwhile.'
                : loggedInEmail
                  ? `${loggedInEmail} is still logged in.`
                  : 'Agents run without an account. Log in for cloud models and other devices.'
            }
            control={
              canLogOut(model) ? (
                logOut
              ) : (
                <Button size="sm" onClick={() => onMessage(AppMsg.RequestedSignInFromLocalOnly())}>
                  Log in
                </Button>
              )
            }
          />
        }
      />
    )
  }
  // A balance that hasn't been loaded reads 'Not known yet', so that it isn't taken for zero.
  // Below the rows an error hides the info text; the two are not shown together.
  const { authEmail, authLabel, credits, creditsBusy, creditsError, creditsInfo, tp } = model
  // A blank label gives way to the address. The title is then the address itself, and the subtitle
  // is left out so that it doesn't stand there twice.
  const name = authLabel.trim() || authEmail
  return (
    <SettingsSection
      title="Account"
      testId="app-settings-account"
      rows={[
        <Row
          key="who"
          size="settings"
          title={name}
          subtitle={authEmail === name ? undefined : authEmail}
          control={logOut}
        />,
        <Row
          key="credits"
          size="settings"
          label="Credits"
          subtitle={tp.teams.find(({ id }) => id === tp.activeTeamId)?.name}
          control={
            <>
              {credits.loaded ? formatUsdMicros(credits.balanceUsdMicros) : 'Not known yet'}
              <Button
                color="secondary"
                variant="ghost"
                size="sm"
                uniform
                loading={creditsBusy}
                attrs={{ 'aria-label': 'Refresh credits', title: 'Refresh' }}
                onClick={() => onMessage(AppMsg.CreditsClickedRefresh())}
              >
                <Icon name="refresh" />
              </Button>
            </>
          }
        />,
        <Row
          key="github"
          size="settings"
          label="GitHub"
          control={
            credits.githubConnected ? (
              (credits.githubLogin ?? 'Connected')
            ) : (
              <Button
                color="secondary"
                variant="outline"
                size="sm"
                disabled={creditsBusy}
                attrs={{ 'aria-label': 'Connect GitHub' }}
                onClick={() => onMessage(AppMsg.CreditsClickedConnectGitHub())}
              >
                Connect
              </Button>
            )
          }
        />,
      ]}
      after={
        creditsError ? (
          <Alert color="danger" description={creditsError} />
        ) : (
          creditsInfo && <Alert color="info" description={creditsInfo} />
        )
      }
    />
  )
}
