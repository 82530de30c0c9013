/*
 * Decides what lies over the picture, and in which order. A parent's review goes before an invite,
 * and either one replaces the whole screen; otherwise there are the bars, the notices, the drawer
 * of the open panel, and perhaps a dialog. All of it follows from the one Hud value that is handed
 * down, and presses go back through hud.choose for the screen's own model or hud.act for the game.
 */
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import type { Panel, WorldwrightClientState } from '../client/state.ts'
import { evaluateWorldSchedule } from '../world/open-hours.ts'
import { type Ring, ring, Tile } from './blocks.tsx'
import { BuildBar, TouchButtons, TouchStick } from './build-bar.tsx'
import { ChestDrawer } from './drawers/chest.tsx'
import { HistoryDrawer } from './drawers/history.tsx'
import { ModsDrawer } from './drawers/mods.tsx'
import { ShareDrawer } from './drawers/share.tsx'
import { WorldsDrawer } from './drawers/worlds.tsx'
import { inWords } from './formats.ts'
import type { Hud } from './hud-model.ts'
import { ConflictModal, JoinModal, KickedModal, ParentApprovalModal } from './modals.tsx'
import { isPresent } from './who-plays.ts'

export const howToMove = 'W A S D walk · Space jumps · Drag looks'

/** Everything over the picture. */
export const Screen = (hud: Hud) => {
  // A disconnection hides a conflict: the conflict dialog waits until kickedReason is gone, so the
  // two never lie over each other.
  const { parentReviewRequest, pendingInvite, dragActive, kickedReason, outageConflict, openPanel } = hud.game
  if (parentReviewRequest) return <ParentApprovalModal hud={hud} />
  if (pendingInvite) return <JoinModal hud={hud} />
  // The capital letter makes JSX take this for a component and not for an HTML tag. For the panel
  // 'none' it is undefined, and the middle stays empty.
  const Drawer = drawers[openPanel]
  return (
    <div class="ww-hud">
      {dragActive && <div class="ww-dropzone">Drop world file</div>}
      {kickedReason && <KickedModal hud={hud} reason={kickedReason} />}
      {!kickedReason && outageConflict && <ConflictModal hud={hud} />}
      <div class="ww-top">
        <TopBar hud={hud} />
        <Notices game={hud.game} />
      </div>
      <div class="ww-middle">{Drawer && <Drawer hud={hud} />}</div>
      <div class="ww-bottom">
        {hud.hasTouchControls ? <TouchStick /> : <div />}
        <BuildBar hud={hud} />
        {hud.hasTouchControls ? <TouchButtons hud={hud} /> : <div />}
      </div>
    </div>
  )
}

/**
 * With satisfies, a panel that is missing here fails to compile, while each entry keeps the type
 * of its own component, which JSX needs.
 */
const drawers = {
  none: undefined,
  worlds: WorldsDrawer,
  share: ShareDrawer,
  inspect: HistoryDrawer,
  chest: ChestDrawer,
  mods_stream: ModsDrawer,
} satisfies Record<Panel, unknown>

/**
 * The chest has a drawer but no tile in this bar. The const assertion keeps the names literal, so
 * that they fit setPanel and the icons.
 */
const panels = [
  { panel: 'worlds', label: 'Worlds', icon: 'globe' },
  { panel: 'share', label: 'Share', icon: 'users' },
  { panel: 'inspect', label: 'History', icon: 'clock', hint: 'History (I)' },
  { panel: 'mods_stream', label: 'Mods', icon: 'box' },
] as const

const TopBar = ({ hud }: { hud: Hud }) => (
  <div class="ww-topbar">
    <div class="ww-name ww-auto" title={howToMove}>
      <StatusRing {...connectionRing(hud.game)} />
      <h1 class="ww-name-title">{hud.game.world.manifest.name}</h1>
      <span class="ww-muted">{statusText(hud.game, hud.nowMs)}</span>
    </div>
    <div class="ww-tiles ww-auto">
      {panels.map(({ panel, ...tile }) => (
        <Tile
          key={panel}
          {...tile}
          active={hud.game.openPanel === panel}
          onPress={() => {
            // The advanced part belongs to the screen's model and would otherwise stay unfolded
            // from one drawer to the next.
            hud.choose({ isAdvancedOpen: false })
            hud.act(({ game }) => game.setPanel(panel))
          }}
        />
      ))}
      <Tile
        label="Touch controls"
        icon="hand"
        toggle
        active={hud.hasTouchControls}
        onPress={() => hud.choose({ hasTouchControls: !hud.hasTouchControls })}
      />
    </div>
  </div>
)

function connectionRing({ mode }: WorldwrightClientState): Ring {
  if (mode === 'online') return ring.ok('Online')
  if (mode === 'reconnecting') return ring.working('Reconnecting')
  if (mode === 'outage_offline') return ring.warn('Server unreachable')
  return ring.idle('Offline')
}

/** Says whether the world is open before it says who is in it. */
export function statusText({ world, mode }: WorldwrightClientState, nowMs: number): string {
  const { accessState, schedule } = world.manifest
  if (accessState === 'locked') return 'Locked'
  // A world that is marked as scheduled but has no schedule is treated like an open one.
  if (accessState === 'scheduled' && schedule) {
    // Open and far from closing, the world falls through to the connection below. Within the
    // warning time the minutes win: with 10 left it says "Closes 10m", even when the player is
    // offline.
    const { isOpen, inClosingWarning, minutesUntilClose } = evaluateWorldSchedule(schedule, nowMs)
    if (!isOpen) return 'Closed'
    if (inClosingWarning) return `Closes ${minutesUntilClose}m`
  }
  // Players who are held for a reconnection count as well: two connected and one held give "3
  // online".
  if (mode === 'online') return `${[...world.players.values()].filter(isPresent).length} online`
  return mode === 'reconnecting' ? 'Reconnecting' : 'Offline'
}

/**
 * Looked up by the toast's tone, so a new tone needs a ring here.
 */
const toneRings = { info: ring.ok(), warn: ring.warn(), error: ring.alert() }

/**
 * A banner that says the same as the toast is left out, so that the text isn't shown and read
 * aloud twice. The toast's id is its key: a second toast with the same words is a new element, not
 * the old one kept.
 */
const Notices = ({ game: { lockBanner, toast } }: { game: WorldwrightClientState }) => (
  <div class="ww-toasts" role="status" aria-live="polite">
    {lockBanner && lockBanner !== toast?.text && <Notice ring={toneRings.warn} text={lockBanner} />}
    {toast && <Notice key={toast.id} ring={toneRings[toast.tone]} text={inWords(toast.text)} />}
  </div>
)

/**
 * The ring in here is the prop, which hides the imported helpers of that name.
 */
const Notice = ({ ring, text }: { ring: Ring; text: string }) => (
  <div class="ww-toast">
    <StatusRing {...ring} decorative />
    {text}
  </div>
)
