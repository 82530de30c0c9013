/*
 * Builds the geometry of pieces, rover, avatar and bot by merging boxes, each described by its
 * size, its colour and the place of its middle. The tables and lists of boxes go through `box` to
 * `coloredBox`, and `mergeGeometries` joins them under a name. The bot can also leave as a binary
 * model file, through `writeGlb`. Nothing is kept between calls, so a caller that wants to share a
 * model must hold on to it.
 */
import { type Geometry, type GeometryPart, mergeGeometries } from '#gx3d/core/geometry.ts'
import { BoxGeometry } from '#gx3d/core/mesh-shapes.ts'
import type { Rgba, Vec3 } from '#gx3d/core/numbers.ts'
import type { PieceKind } from '../world/model.ts'
import { writeGlb } from './write-glb.ts'

/** Everything in the world is built of a few coloured boxes. It stands on the ground at its origin. */

function box(width: number, height: number, depth: number, color: Rgba, ...offset: Vec3): GeometryPart {
  // The offset is the middle of the box, so a box rests on the ground when its y is half its
  // height: the wall, 2.2 high, has y 1.1.
  return { geometry: coloredBox(width, height, depth, color), offset }
}

const GREY: Rgba = [0.45, 0.5, 0.56, 1]
const DARK: Rgba = [0.16, 0.18, 0.22, 1]
const ACCENT: Rgba = [0.22, 0.86, 0.92, 1]
const RAIL: Rgba = [0.94, 0.72, 0.16, 1]
const STRIPE: Rgba = [0.95, 0.75, 0.16, 1]

/**
 * Entries are functions, so no box is made while the module loads, when `coloredBox` further down
 * isn't set yet. A new `PieceKind` doesn't compile until it has an entry here.
 */
const pieces: Record<PieceKind, (accent: Rgba) => readonly GeometryPart[]> = {
  // The band and the pane are deeper than the wall, 0.72 and 0.7 against 0.65, so they stand out
  // on both sides. At equal depth their faces would coincide with the wall's and flicker.
  hab_wall: () => [
    box(2, 2.2, 0.65, [0.86, 0.84, 0.78, 1], 0, 1.1, 0),
    box(2.04, 0.22, 0.72, [0.88, 0.44, 0.16, 1], 0, 1.95, 0),
    box(1.2, 0.52, 0.7, [0.18, 0.34, 0.48, 1], 0, 1.25, 0),
  ],
  solar_panel: (accent) => [
    box(0.28, 0.95, 0.28, GREY, 0, 0.48, 0),
    box(2.25, 0.14, 1.65, [0.1, 0.28, 0.68, 1], 0, 1.02, 0),
    box(2.3, 0.08, 0.12, accent, 0, 1.08, 0),
  ],
  chest: (accent) => [
    box(1.08, 0.78, 0.86, [0.76, 0.49, 0.18, 1], 0, 0.39, 0),
    box(1.12, 0.18, 0.9, [0.94, 0.76, 0.26, 1], 0, 0.76, 0),
    box(0.22, 0.24, 0.12, accent, 0, 0.62, 0.44),
  ],
  // The boxes overlap so that no gap shows: the foot ends at 0.4, the pole reaches from 0.3 to 3.0
  // and the head begins at 2.92. The model test counts on the accent box being the last.
  beacon: (accent) => [
    box(0.84, 0.4, 0.84, GREY, 0, 0.2, 0),
    box(0.28, 2.7, 0.28, DARK, 0, 1.65, 0),
    box(0.56, 0.56, 0.56, accent, 0, 3.2, 0),
  ],
  bridge: () => [
    box(2.8, 0.32, 2.8, GREY, 0, 0.16, 0),
    box(2.8, 0.12, 0.16, RAIL, 0, 0.36, 1.32),
    box(2.8, 0.12, 0.16, RAIL, 0, 0.36, -1.32),
  ],
  rover_pad: () => [
    box(4.2, 0.22, 4.2, DARK, 0, 0.11, 0),
    box(3.6, 0.08, 0.2, STRIPE, 0, 0.24, 1.7),
    box(3.6, 0.08, 0.2, STRIPE, 0, 0.24, -1.7),
  ],
  supply_crate: () => [
    box(1.25, 1.25, 1.25, [0.16, 0.82, 0.94, 1], 0, 0.625, 0),
    box(1.32, 0.22, 1.32, [0.98, 0.85, 0.22, 1], 0, 0.625, 0),
    box(0.28, 1.4, 0.28, [0.98, 0.98, 1, 1], 0, 0.7, 0),
  ],
  battery_pedestal: () => [
    box(0.84, 0.55, 0.84, GREY, 0, 0.28, 0),
    box(0.46, 0.72, 0.46, [0.24, 0.94, 0.46, 1], 0, 0.92, 0),
  ],
}

export const buildPieceMesh = (kind: PieceKind, accent: Rgba = ACCENT): Geometry =>
  mergeGeometries(`piece_${kind}`, pieces[kind](accent))

const WHEEL: Rgba = [0.14, 0.16, 0.2, 1]

export const buildScoutRoverMesh = (body: Rgba = [0.22, 0.78, 0.94, 1]): Geometry =>
  mergeGeometries('Worldwright_ScoutRover', [
    box(1.25, 0.42, 1.8, body, 0, 0.56, 0),
    box(0.82, 0.36, 0.95, [0.92, 0.94, 0.96, 1], 0, 0.94, -0.15),
    box(0.2, 0.16, 1.05, WHEEL, 0, 1.08, 0.55),
    ...wheels(0.28, 0.42, 0.48, WHEEL, 0.72, 0.24, [0.56, -0.56]),
  ])

/**
 * The thin box at z -0.25 is the face, so an avatar looks towards negative z, away from a camera
 * that stands behind it at yaw 0.
 */
export const buildAvatarMesh = (body: Rgba): Geometry =>
  mergeGeometries('player_avatar', [
    box(0.24, 0.62, 0.26, DARK, -0.18, 0.31, 0),
    box(0.24, 0.62, 0.26, DARK, 0.18, 0.31, 0),
    box(0.7, 0.72, 0.46, body, 0, 0.98, 0),
    box(0.54, 0.46, 0.48, [0.94, 0.94, 0.96, 1], 0, 1.56, 0),
    box(0.42, 0.18, 0.08, [0.22, 0.92, 0.98, 1], 0, 1.58, -0.25),
  ])

const YELLOW: Rgba = [0.96, 0.78, 0.14, 1]
const CHARCOAL: Rgba = [0.13, 0.14, 0.17, 1]
const CREAM: Rgba = [0.94, 0.91, 0.82, 1]
const STEEL: Rgba = [0.62, 0.67, 0.74, 1]

/**
 * Eleven boxes, four of them from `wheels`, give the 264 vertices and 132 triangles that the model
 * test expects. The last three form an arm along positive z, from 0.72 to 1.68, overlapping by
 * 0.02 where they meet.
 */
export const buildUtilityBotMesh = (label = 'Worldwright_UtilityBot'): Geometry =>
  mergeGeometries(label, [
    box(1.15, 0.64, 1.48, YELLOW, 0, 0.72, 0),
    box(0.76, 0.28, 0.82, CREAM, 0, 1.15, -0.1),
    box(0.7, 0.15, 0.14, CHARCOAL, 0, 1.12, 0.32),
    box(0.72, 0.44, 0.36, CHARCOAL, 0, 0.74, -0.84),
    ...wheels(0.28, 0.56, 0.42, CHARCOAL, 0.66, 0.3, [0.42, -0.45]),
    box(0.68, 0.52, 0.32, STEEL, 0, 0.68, 0.88),
    box(0.46, 0.42, 0.36, STEEL, 0, 0.66, 1.2),
    box(0.24, 0.24, 0.32, CREAM, 0, 0.66, 1.52),
  ])

/** The bot as a file, for where no other can be had. */
export const buildUtilityBotGlb = (generator = '@vantrelinc/worlds-glb-v1') =>
  writeGlb(buildUtilityBotMesh(), generator)

/**
 * A box adds 24 vertices, four for each face, and 36 indices.
 */
export const coloredBox = (width: number, height: number, depth: number, color: Rgba): Geometry =>
  BoxGeometry.create(width, height, depth, [color])

/** Wheels: left and right in front, then behind. */
const wheels = (
  width: number,
  height: number,
  depth: number,
  color: Rgba,
  x: number,
  y: number,
  zs: [number, number],
) => zs.flatMap((z) => [box(width, height, depth, color, -x, y, z), box(width, height, depth, color, x, y, z)])
