/*
 * Draws the hotbar with the targeted piece, and the stick and buttons for touch. Presses go to
 * hud.act as functions that get the game and the input, so both bars share the same place, break
 * and chest actions. The selected slot and the target come from hud.game at each drawing.
 */
import { WorldwrightHotbarSlots } from '../client/building.ts'
import { Tile } from './blocks.tsx'
import type { Act } from './game-desk.ts'
import type { Hud } from './hud-model.ts'

const JUMP_MS = 180

/**
 * The yaw is read when the action runs, not when the bar was drawn, so a turn made in between
 * counts.
 */
const place: Act = ({ game, input }) => game.placeSelectedPiece(input.state.yaw)
const breakPiece: Act = ({ game }) => game.breakTargetedPiece()
const openChest: Act = ({ game }) => game.openNearestChest()
/**
 * One press stands for a key held and let go: the jump is set at once and cleared by the timer 180
 * ms later, about ten frames at 60 a second.
 */
const jump: Act = ({ input }) => {
  input.setTouchJump(true)
  setTimeout(() => input.setTouchJump(false), JUMP_MS)
}

/** What the player holds, and what they do with it. */
export const BuildBar = ({ hud }: { hud: Hud }) => {
  const { world, targetedPieceId = '', selectedSlot } = hud.game
  // No label is drawn when nothing is targeted or the piece is gone from the world.
  const target = world.pieces.get(targetedPieceId)
  return (
    <div class="ww-build ww-auto">
      {target && (
        <div class="ww-target">
          {pieceKindLabel(target.kind)} <span class="ww-muted">{target.ownerName}</span>
        </div>
      )}
      <div class="ww-hotbar">
        {WorldwrightHotbarSlots.map(({ kind, label }, slot) => (
          <button
            key={kind}
            type="button"
            class="ww-btn"
            aria-pressed={slot === selectedSlot}
            onClick={() =>
              hud.act(({ game, input }) => {
                // Both are told: the pressed button follows the game's selectedSlot, and the input
                // is given the slot separately.
                input.setSelectedSlot(slot)
                game.selectSlot(slot)
              })
            }
          >
            {label}
          </button>
        ))}
        <Tile label="Place" hint="Place (E)" icon="plus" onPress={() => hud.act(place)} />
        <Tile label="Break" hint="Break (X)" icon="trash" onPress={() => hud.act(breakPiece)} />
        <Tile label="Chest" hint="Chest (F)" icon="archive" onPress={() => hud.act(openChest)} />
      </div>
    </div>
  )
}

/** "hab_wall" becomes "Hab wall". */
export const pieceKindLabel = (kind: string) => (kind.charAt(0).toUpperCase() + kind.slice(1)).replaceAll('_', ' ')

/** The page moves the knob itself. */
export const TouchStick = () => (
  <div id="touch-stick-zone" class="ww-stick ww-auto">
    <div id="touch-stick-knob" class="ww-knob" />
  </div>
)

export const TouchButtons = ({ hud }: { hud: Hud }) => (
  <div class="ww-touch ww-auto">
    <Tile label="Jump" icon="arrow-up" onPress={() => hud.act(jump)} />
    <Tile label="Place" icon="plus" onPress={() => hud.act(place)} />
    <Tile label="Break" icon="trash" onPress={() => hud.act(breakPiece)} />
    <Tile label="Chest" icon="archive" onPress={() => hud.act(openChest)} />
  </div>
)
