/*
 * Shows the floating update banner for a made-up update from build 11 to 12.
 */
import type { UpdateState } from '#shared/contracts/build.ts'
import { FloatingUpdateBanner } from '../../chat/shell/update-banner.tsx'
import '../../chat/shell/sidebar.css'
import type { GallerySection } from '../section.tsx'

const update: UpdateState = {
  status: 'available',
  channel: 'production',
  currentVersion: '1.1.0',
  currentBuild: 11,
  currentCommit: '',
  latestVersion: '1.2.0',
  latestBuild: 12,
  latestCommit: '',
  summary: '',
  canAutoApply: true,
  autoApplyMode: 'reload',
  detail: '',
}

/** It stands in the corner of the window. */
export const section: GallerySection = {
  title: 'Update',
  // The button is live: pressing it reloads the whole gallery page, and state held in the other
  // sections is lost.
  view: () => <FloatingUpdateBanner update={update} onReload={() => location.reload()} />,
}
