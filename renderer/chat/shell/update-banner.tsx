/*
 * Draws the notice about an update in two forms, one for the program and one for a page in a
 * browser. Both take their headline from `updateHeadline`, which turns the status into a line of
 * text, or null if there is nothing to say. The status also decides on the icon, the second line
 * and the button; the work itself is left to the callbacks.
 */
import type { UpdateState } from '#shared/contracts/build.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'

/**
 * `onApply` can be called only while an update is available and `canAutoApply` holds, `onRetry`
 * only after an error.
 */
export interface UpdateBannerProps {
  readonly update: UpdateState
  readonly onApply: () => void
  readonly onRetry: () => void
}

/** Tells of a newer version of the program, and installs it. */
export const UpdateBanner = ({ update, onApply, onRetry }: UpdateBannerProps) => {
  // Without `canAutoApply` the banner still tells of the update but has no button. `autoApplyMode`
  // changes the button's label and nothing else: modes other than the two listed below read
  // "Update & Restart", and `onApply` is called in any case.
  const { status, canAutoApply, autoApplyMode } = update
  const headline = updateHeadline(update)
  // While updating or ready, `detail` already serves as the headline, so it is not repeated here.
  const more = status === 'error' ? update.detail : status === 'available' ? update.summary : ''
  if (!headline) return null
  return (
    <div class="vx-update" role="status" data-update-status={status} data-testid="app-update-banner">
      <p class="vx-update-headline">
        {status === 'updating' ? (
          <LoadingRing label="Updating" />
        ) : (
          <Icon name={status === 'error' ? 'alert-circle' : 'download'} size={14} />
        )}
        <span class="vx-update-text">{headline}</span>
      </p>
      {more && (
        <p class="vx-update-text" title={more}>
          {more}
        </p>
      )}
      {status === 'available' && canAutoApply && (
        <Button color="secondary" variant="outline" size="sm" block testId="app-update-apply" onClick={onApply}>
          {{ external_store: 'Open TestFlight', reload: 'Reload' }[autoApplyMode as string] ?? 'Update & Restart'}
        </Button>
      )}
      {status === 'error' && (
        <Button color="secondary" variant="outline" size="sm" block testId="app-update-retry" onClick={onRetry}>
          Retry
        </Button>
      )}
    </div>
  )
}

/**
 * Has no retry, since this form is drawn only while an update is available and vanishes in the
 * other states.
 */
export interface FloatingUpdateBannerProps {
  readonly update: UpdateState
  readonly onReload: () => void
}

/** The same for a page in a browser, which is new once it is loaded again. */
export const FloatingUpdateBanner = ({ update, onReload }: FloatingUpdateBannerProps) =>
  update.status === 'available' && (
    <div class="vx-update vx-update--floating" role="status" aria-live="polite" data-testid="web-update-banner">
      <p class="vx-update-headline">
        <Icon name="download" size={14} />
        <span class="vx-update-text">{updateHeadline(update)}</span>
      </p>
      <Button color="secondary" variant="outline" size="sm" testId="web-update-reload" onClick={onReload}>
        Reload
      </Button>
    </div>
  )

/** Null while there is nothing to tell. */
function updateHeadline({ status, ...update }: UpdateState): string | null {
  switch (status) {
    case 'available': {
      // On the `dev` channel the first seven characters of the commit name the update, so
      // `0123456789` shows as `0123456`. Other channels leave this empty.
      const commit = update.channel === 'dev' ? update.latestCommit.slice(0, 7) : ''
      // An empty commit falls back to the version; if that is empty too, the headline goes without
      // brackets.
      const version = commit || update.latestVersion
      return version ? `Update available (${version})` : 'Update available'
    }
    case 'updating':
      // An empty `detail` gives way to the fixed text, so the headline is never blank and the
      // banner does not vanish halfway.
      return update.detail || 'Updating…'
    case 'ready':
      return update.detail || 'Update ready'
    case 'error':
      return 'Update failed'
    default:
      return null
  }
}
