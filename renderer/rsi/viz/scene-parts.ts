import { Effect } from 'effect'
import { INSTANCE_STATE } from '#gx3d/core/instanced-batch.ts'
import type { Rgba, Vec3 } from '#gx3d/core/numbers.ts'
import { Boxes } from '#gx3d/kit/boxes.ts'
import { type ConduitOptions, spawnConduit } from '#gx3d/kit/conduit/conduit.ts'
import type { DataPacketStream, PacketShape } from '#gx3d/kit/conduit/packet-stream.ts'
import { type MonolithOptions, spawnMonolith } from '#gx3d/kit/monolith.ts'
import { spawnBoxes } from '#gx3d/kit/piece.ts'
import { makeRootFrame } from '#gx3d/kit/root-frame.ts'

// What both scenes are made of, in the look that they share.

export const PASS_GREEN: Rgba = [0.2, 0.88, 0.64, 0.96]

/** A block, or the plate under a region. */
export const spawnBlock = (position: Vec3, size: Vec3, edgeRgba: Rgba, edgeLight: number, options: MonolithOptions) =>
  spawnMonolith({
    position,
    size,
    edgeRgba,
    edgeLight,
    fillRgba: edgeRgba,
    cutCorners: true,
    edgeCorePx: 0.65,
    edgeGlowPx: 1.7,
    ...options,
  })

export interface LinkOptions extends ConduitOptions {
  readonly packetStream: DataPacketStream
  readonly packetShape: PacketShape
}

/** A link through which packets fly. */
export const spawnLink = (options: LinkOptions) => spawnConduit({ corePx: 0.95, glowPx: 2.1, light: 0.74, ...options })

export interface SceneBox {
  /** Its middle, in the world. */
  readonly center: Vec3
  /** Width, height and depth. */
  readonly size: Vec3
  readonly rgba: Rgba
  /** How brightly it shines. */
  readonly intensity: number
  readonly isSelected?: boolean
}

/** Boxes of a scene's own, drawn all at once. A click on any of them finds the owner. Gives what shows them. */
export const spawnSceneBoxes = Effect.fnUntraced(function* (label: string, capacity: number, ownerId: number) {
  const boxes = new Boxes(yield* spawnBoxes(label, capacity, true), makeRootFrame(), ownerId)
  return (shown: readonly SceneBox[]) => {
    shown.slice(0, capacity).forEach(({ center, size, rgba, intensity, isSelected }, index) => {
      boxes.place(index, ...center, ...size)
      boxes.paint(index, rgba, intensity, isSelected ? INSTANCE_STATE.selected : 0, index)
    })
    boxes.show(Math.min(shown.length, capacity))
  }
})
