/*
 * Steers a camera on a sphere around a focus point. Input methods write only to a goal, and `step`
 * lets springs carry the current values there, or copies them over when motion is to be reduced.
 * Goal, current values and velocities are arrays with the same seven places. Whatever moves the
 * current values then pushes eye, target and lens to a scene's camera entity, if one is bound or
 * passed in.
 */
import { clampNumber, type Vec3 } from '../core/numbers.ts'
import type { CameraPatch, Scene } from '../core/world.ts'
import { criticalDamping, DEFAULT_STIFFNESS, springStep } from './spring.ts'

/** A view that people can fly back to. Angles are radians: `theta` about the vertical, `phi` down from it. */
export interface CameraBookmark {
  readonly id: string
  readonly label: string
  /**
   * At 0 the eye is on the target's +z side; growing angles take it towards +x.
   */
  readonly theta: number
  readonly phi: number
  /** Distance from the target. */
  readonly radius: number
  readonly target: Vec3
  /**
   * When left out, a flight keeps the field of view that is already the goal.
   */
  readonly fovYDegrees?: number
}

/**
 * For the starting view, a value given here wins over the first bookmark, and that over the
 * defaults. Limits that do not fit together are adjusted by the constructor, not refused.
 */
export interface CameraRigOptions {
  readonly minPhi?: number
  readonly maxPhi?: number
  readonly minRadius?: number
  readonly maxRadius?: number
  readonly stiffness?: number
  readonly damping?: number
  readonly near?: number
  readonly far?: number
  /** The first one is where the camera starts, and returns to. */
  readonly bookmarks?: readonly CameraBookmark[]
  readonly theta?: number
  readonly phi?: number
  readonly radius?: number
  readonly target?: Vec3
  readonly fovYDegrees?: number
  /** The camera jumps in place of gliding. */
  readonly prefersReducedMotion?: boolean
  /** The camera circles until somebody moves it. */
  readonly idleOrbitRadPerSec?: number
  /**
   * Binds a camera from the start, but only together with `cameraEntityId`.
   */
  readonly world?: Scene
  readonly cameraEntityId?: number
}

export interface FlyOptions {
  readonly instant?: boolean
  readonly durationMs?: number
}

/**
 * Fields that are left out or not finite leave their goal as it was.
 */
export interface CameraPose {
  readonly theta?: number
  readonly phi?: number
  readonly radius?: number
  readonly target?: Vec3
  readonly fovYDegrees?: number
  readonly instant?: boolean
}

export interface CameraRigState {
  readonly theta: number
  readonly phi: number
  readonly radius: number
  /**
   * The point looked at now; the one being moved to is `targetFocus`.
   */
  readonly target: Vec3
  readonly eye: Vec3
  readonly fovYDegrees: number
  readonly near: number
  readonly far: number
  /** Where the camera is going. */
  readonly targetTheta: number
  readonly targetPhi: number
  readonly targetRadius: number
  readonly targetFocus: Vec3
  readonly targetFovYDegrees: number
  readonly activeBookmarkId: string | null
  readonly prefersReducedMotion: boolean
  /** It has arrived. */
  readonly isSettled: boolean
  readonly spec: CameraPatch
}

// The quantities that move on springs, each a place in the rig's arrays.
const THETA = 0
const PHI = 1
const RADIUS = 2
/**
 * Takes three places, 3 to 5, for x, y and z, which is why the next index is 6.
 */
const FOCUS = 3
const FOV = 6

/** How near its goal each of them has to be, and how slow the first three. */
const SETTLED_WITHIN = [0.0001, 0.0001, 0.001, 0.001, 0.001, 0.001, 0.01]
/**
 * Matches the places 0 to 2 only; focus and field of view are judged by distance alone.
 */
const SETTLED_SPEED = [0.001, 0.001, 0.01]

/**
 * Just short of level, which is 0.5π: at a distance of 10 the eye is still about 0.31 above the
 * target. It is the default for `maxPhi` and the highest `minPhi`; a given `maxPhi` may go beyond
 * it.
 */
const STEEPEST_PHI = 0.49 * Math.PI
const FOCUS_FLIGHT_MS = 380

export const makeCameraRig = (options: CameraRigOptions = {}): CameraRig => new CameraRig(options)

export const stepCameraRig = (rig: CameraRig, dt: number, world?: Scene, entityId?: number): CameraRigState =>
  rig.step(dt, world, entityId)

/** A camera that circles a point. Input only sets where it goes; `step` moves it there. */
export class CameraRig {
  readonly #minPhi: number
  readonly #maxPhi: number
  readonly #minRadius: number
  readonly #maxRadius: number
  readonly #baseSpring: Spring
  /**
   * Where `reset` goes when the list of bookmarks is empty.
   */
  readonly #home: CameraBookmark
  readonly #current: number[]
  readonly #velocity = [0, 0, 0, 0, 0, 0, 0]
  readonly #goal: number[]
  readonly #near: number
  readonly #far: number
  /**
   * The spring in use. A timed flight puts its own here, and it stays until the next input or jump
   * sets another.
   */
  #spring: Spring
  #bookmarks: readonly CameraBookmark[]
  #activeBookmarkId: string | null
  #prefersReducedMotion: boolean
  #idleOrbitSpeed: number
  #isIdleOrbitPaused = false
  #bound: { readonly world: Scene; readonly cameraEntityId: number } | null = null

  constructor(options: CameraRigOptions) {
    const [first] = options.bookmarks ?? []
    // The limits come first, because the goal below is clamped with them. Each upper limit is also
    // kept above its lower one, so no range is empty.
    this.#minPhi = clampNumber(options.minPhi ?? 0.08, 0.02, STEEPEST_PHI)
    this.#maxPhi = clampNumber(options.maxPhi ?? STEEPEST_PHI, this.#minPhi + 0.01, Math.PI - 0.02)
    this.#minRadius = atLeast(0.1, options.minRadius ?? 1.2)
    this.#maxRadius = atLeast(this.#minRadius + 0.5, options.maxRadius ?? 160)
    const stiffness = atLeast(0.001, options.stiffness ?? DEFAULT_STIFFNESS)
    this.#baseSpring = { stiffness, damping: atLeast(0, options.damping ?? criticalDamping(stiffness)) }
    this.#spring = this.#baseSpring
    this.#near = atLeast(0.01, options.near ?? 0.1)
    this.#far = atLeast(this.#near + 1, options.far ?? 320)
    // The order must be that of the index constants, with the target spread over three places.
    this.#goal = [
      options.theta ?? first?.theta ?? 0.52,
      this.#clampPhi(options.phi ?? first?.phi ?? 1.05),
      this.#clampRadius(options.radius ?? first?.radius ?? 14),
      ...(options.target ?? first?.target ?? [0, 0.8, 0]),
      clampFov(options.fovYDegrees ?? first?.fovYDegrees ?? 46),
    ]
    // A copy, so that the rig starts at rest on its goal and later input moves only the goal.
    this.#current = [...this.#goal]
    this.#bookmarks = [...(options.bookmarks ?? [])]
    this.#activeBookmarkId = first?.id ?? null
    this.#home = first ?? { id: 'default', label: 'DEFAULT', ...this.#pose(this.#current) }
    this.#prefersReducedMotion = options.prefersReducedMotion ?? false
    this.#idleOrbitSpeed = options.idleOrbitRadPerSec ?? 0
    const { world, cameraEntityId } = options
    // Comes last, since binding pushes the current pose at once and needs all the fields above.
    if (world && cameraEntityId !== undefined) this.bindCamera(world, cameraEntityId)
  }

  getState(): CameraRigState {
    const now = this.#pose(this.#current)
    const goal = this.#pose(this.#goal)
    const spec = this.#spec()
    return {
      ...now,
      eye: spec.position,
      near: this.#near,
      far: this.#far,
      targetTheta: goal.theta,
      targetPhi: goal.phi,
      targetRadius: goal.radius,
      targetFocus: goal.target,
      targetFovYDegrees: goal.fovYDegrees,
      activeBookmarkId: this.#activeBookmarkId,
      prefersReducedMotion: this.#prefersReducedMotion,
      isSettled:
        SETTLED_WITHIN.every((within, i) => Math.abs(this.#current[i]! - this.#goal[i]!) < within) &&
        SETTLED_SPEED.every((speed, i) => Math.abs(this.#velocity[i]!) < speed),
      spec,
    }
  }

  getBookmarks(): readonly CameraBookmark[] {
    return this.#bookmarks
  }

  registerBookmarks(bookmarks: readonly CameraBookmark[]): void {
    // Replaces the list and moves nothing. The active id stays, even if the new list lacks it, and
    // `reset` now goes to the new first entry.
    this.#bookmarks = [...bookmarks]
  }

  /** The entity that shows what the rig sees. */
  bindCamera(world: Scene, cameraEntityId: number): void {
    this.#bound = { world, cameraEntityId }
    this.#push()
  }

  getBoundCamera(): { readonly world: Scene; readonly cameraEntityId: number } | null {
    return this.#bound
  }

  /**
   * Unlike input by hand, this leaves the idle orbit running and the active bookmark marked.
   * `theta` is taken as given, so a goal several turns away is reached by turning that often.
   */
  setTargetPose({ theta, phi, radius, target, fovYDegrees, instant }: CameraPose): void {
    this.#setGoal(THETA, theta)
    this.#setGoal(PHI, phi, (value) => this.#clampPhi(value))
    this.#setGoal(RADIUS, radius, (value) => this.#clampRadius(value))
    this.#setGoal(FOV, fovYDegrees, clampFov)
    if (target) this.#setFocus(target)
    this.#go(this.#baseSpring, instant)
  }

  /** Null when there is no such bookmark. */
  flyTo(bookmark: CameraBookmark | string, options: FlyOptions = {}): CameraBookmark | null {
    // A bookmark passed as an object need not be in the list.
    const found = typeof bookmark === 'string' ? this.#bookmarks.find(({ id }) => id === bookmark) : bookmark
    if (!found) return null
    const { instant, durationMs } = options
    this.#activeBookmarkId = found.id
    // The short way round.
    this.#goal[THETA] = this.#current[THETA]! + wrapAngle(found.theta - this.#current[THETA]!)
    this.#goal[PHI] = this.#clampPhi(found.phi)
    this.#goal[RADIUS] = this.#clampRadius(found.radius)
    this.#setGoal(FOV, found.fovYDegrees, clampFov)
    this.#setFocus(found.target)
    // The goal has to be complete by now, because a jump copies it at once.
    this.#go(this.#flight(durationMs), instant || (durationMs !== undefined && durationMs <= 0))
    return found
  }

  flyToIndex(index: number, options?: FlyOptions): CameraBookmark | null {
    const bookmark = this.#bookmarks[index]
    return bookmark ? this.flyTo(bookmark, options) : null
  }

  orbitBy(dTheta: number, dPhi: number): void {
    this.#takeOver()
    // Adds to the goal and not to the current angle, so quick drags add up while the camera still
    // lags. `theta` may grow past a full turn.
    this.#goal[THETA] = this.#goal[THETA]! + finite(dTheta)
    this.#goal[PHI] = this.#clampPhi(this.#goal[PHI]! + finite(dPhi))
    this.#go(this.#baseSpring)
  }

  /** Moves the scene with the pointer, in a picture of this size. */
  panByScreenDelta(dx: number, dy: number, _width: number, height: number): void {
    this.#takeOver()
    // The view's height at the focus is 2·radius·tan(fov/2): at a radius of 10 and 90° that is 20
    // units, or 1/15 per pixel in a picture 300 high. Width needs no scale of its own, and a
    // height of 0 counts as 1.
    const unitsPerPixel = (2 * this.#goal[RADIUS]! * this.#tanHalfFov()) / Math.max(1, height)
    // The focus goes against the pointer's x, so that the scene goes with it. Screen y grows
    // downwards, so a drag down raises the focus.
    this.#shiftFocus(finite(-dx) * unitsPerPixel, finite(dy) * unitsPerPixel)
    this.#go(this.#baseSpring)
  }

  /** Below 1 comes nearer, towards what lies under the pointer, whose place goes from −1 to 1. */
  zoomByFactor(factor: number, ndcX = 0, ndcY = 0, aspect = 1): void {
    // Stops the idle orbit but, unlike `#takeOver`, keeps the active bookmark.
    this.#isIdleOrbitPaused = true
    const before = this.#goal[RADIUS]!
    const after = this.#clampRadius(before * clampNumber(factor, 0.2, 5))
    this.#goal[RADIUS] = after
    // Taken after clamping, so at a radius limit it is 0 and the focus does not creep on.
    const delta = before - after
    if (Math.abs(delta) > 0.00001 && (Math.abs(ndcX) > 0.001 || Math.abs(ndcY) > 0.001)) {
      // At the focus the view's half height shrinks by tan(fov/2)·delta, and 0.65 of that is
      // followed. From 5 to 2.5 at 46° the shift is 0.4245·2.5·0.65 ≈ 0.69, or 1.38 sideways at
      // the right edge with an aspect of 2. Zooming out gives a negative shift.
      const shift = this.#tanHalfFov() * delta * 0.65
      this.#shiftFocus(shift * Math.max(0.25, aspect) * ndcX, shift * ndcY)
    }
    this.#go(this.#baseSpring)
  }

  focusPoint(point: Vec3, radius?: number, { instant, durationMs = FOCUS_FLIGHT_MS }: FlyOptions = {}): void {
    this.#takeOver()
    this.#setFocus(point)
    this.#setGoal(RADIUS, radius, (value) => this.#clampRadius(value))
    this.#go(this.#flight(durationMs), instant)
  }

  /** Flies home and lets the idle orbit go on. */
  reset(options?: FlyOptions): void {
    // `flyTo` leaves this flag alone, so without this line a rig once touched would never circle
    // again.
    this.#isIdleOrbitPaused = false
    this.flyTo(this.#bookmarks[0] ?? this.#home, options)
  }

  setPrefersReducedMotion(prefersReducedMotion: boolean): void {
    this.#prefersReducedMotion = prefersReducedMotion
    // Ends a glide under way. Switching back needs no move, since current values and goal agree by
    // then.
    if (prefersReducedMotion) this.#snap()
  }

  getPrefersReducedMotion(): boolean {
    return this.#prefersReducedMotion
  }

  setIdleOrbitSpeed(radiansPerSecond: number): void {
    this.#idleOrbitSpeed = finite(radiansPerSecond)
  }

  /** Until `reset`. A view that is to stand still needs this, since one that circles never settles. */
  pauseIdleOrbit(): void {
    this.#isIdleOrbitPaused = true
  }

  step(dt: number, world?: Scene, entityId?: number): CameraRigState {
    // A zero, negative or NaN step moves nothing, but the pose is still pushed below.
    if (Number.isFinite(dt) && dt > 0) {
      if (!this.#prefersReducedMotion && !this.#isIdleOrbitPaused) {
        // Turns the goal, so the camera follows on its spring and starts circling softly.
        this.#goal[THETA] = this.#goal[THETA]! + this.#idleOrbitSpeed * dt
      }
      // `#arrive` and not `#snap`, which would push a second time and only to the bound camera.
      if (this.#prefersReducedMotion) this.#arrive()
      else this.#glide(dt)
    }
    this.#push(world, entityId)
    return this.getState()
  }

  #glide(dt: number): void {
    const { stiffness, damping } = this.#spring
    for (const [i, goal] of this.#goal.entries()) {
      const next = springStep(this.#current[i]!, this.#velocity[i]!, goal, dt, stiffness, damping)
      this.#current[i] = next.value
      this.#velocity[i] = next.velocity
    }
    // A spring with little damping can swing past a goal that lies on a limit. Only the value is
    // cut; the velocity stays for the spring to use up.
    this.#current[PHI] = this.#clampPhi(this.#current[PHI]!)
    this.#current[RADIUS] = this.#clampRadius(this.#current[RADIUS]!)
    this.#current[FOV] = clampFov(this.#current[FOV]!)
  }

  /** Sets out for the goal, or is there at once. */
  #go(spring: Spring, instant = false): void {
    // Set before the jump, since `#arrive` puts the base spring back.
    this.#spring = spring
    if (instant || this.#prefersReducedMotion) this.#snap()
  }

  #snap(): void {
    this.#arrive()
    this.#push()
  }

  #arrive(): void {
    this.#goal.forEach((goal, i) => {
      this.#current[i] = goal
    })
    // Otherwise speed left over from a glide would carry the camera off its goal in the next step.
    this.#velocity.fill(0)
    this.#spring = this.#baseSpring
  }

  /**
   * Each argument left out falls back to the bound camera. The scene ignores an entity that is no
   * camera. The position is written as the entity's own, so a parent would move the eye but not
   * the target.
   */
  #push(world = this.#bound?.world, entityId = this.#bound?.cameraEntityId): void {
    if (world && entityId !== undefined) world.updateCamera(entityId, this.#spec())
  }

  #spec() {
    const { theta, phi, radius, target, fovYDegrees } = this.#pose(this.#current)
    // From sphere to axes: with `theta` 0, `phi` π/2 and a radius of 10, the eye is 10 along z
    // from the target.
    const position: Vec3 = [
      target[0] + radius * Math.sin(phi) * Math.sin(theta),
      target[1] + radius * Math.cos(phi),
      target[2] + radius * Math.sin(phi) * Math.cos(theta),
    ]
    return { fovYDegrees, near: this.#near, far: this.#far, target, position }
  }

  #pose(values: readonly number[]) {
    // A new array each time, so states handed out earlier do not change with the rig.
    const target: Vec3 = [values[FOCUS]!, values[FOCUS + 1]!, values[FOCUS + 2]!]
    return { theta: values[THETA]!, phi: values[PHI]!, radius: values[RADIUS]!, target, fovYDegrees: values[FOV]! }
  }

  /** A person has moved the camera. */
  #takeOver(): void {
    this.#isIdleOrbitPaused = true
    this.#activeBookmarkId = null
  }

  #setGoal(index: number, value: number | undefined, clamp = (given: number) => given): void {
    // NaN must not get into the goal: the spring would carry it into the current values and the
    // camera.
    if (value !== undefined && Number.isFinite(value)) this.#goal[index] = clamp(value)
  }

  #setFocus(point: Vec3): void {
    // Each axis stands alone: a point with a NaN y still moves x and z.
    point.forEach((value, axis) => {
      this.#setGoal(FOCUS + axis, value)
    })
  }

  /** Moves the goal along the picture's right and up. */
  #shiftFocus(right: number, up: number): void {
    // Uses the angles of the picture now on screen and not those of the goal, so a drag during a
    // turn follows what the person sees. Right is (cos θ, 0, −sin θ); up is at right angles to it
    // and to the line of sight.
    const theta = this.#current[THETA]!
    const phi = this.#current[PHI]!
    const [sin, cos] = [Math.sin(theta), Math.cos(theta)]
    this.#goal[FOCUS] = this.#goal[FOCUS]! + right * cos - up * Math.cos(phi) * sin
    this.#goal[FOCUS + 1] = this.#goal[FOCUS + 1]! + up * Math.sin(phi)
    this.#goal[FOCUS + 2] = this.#goal[FOCUS + 2]! - right * sin - up * Math.cos(phi) * cos
  }

  #tanHalfFov(): number {
    // Dividing by 360 halves the angle and turns it into radians at once: 90° gives π/4, whose
    // tangent is 1.
    return Math.tan((this.#goal[FOV]! * Math.PI) / 360)
  }

  /** A spring that has all but arrived after this time. */
  #flight(durationMs?: number): Spring {
    if (durationMs === undefined || !Number.isFinite(durationMs) || durationMs <= 0) return this.#baseSpring
    // Stiffness w² with damping 2w is critical, so there is no overshoot from rest. At the end w·t
    // is 6, which leaves (1 + 6)·e^−6, about 1.7% of the way. For 400 ms, w is 15, the stiffness
    // 225 and the damping 30.
    const w = 6000 / durationMs
    return { stiffness: w * w, damping: 2 * w }
  }

  #clampPhi(phi: number): number {
    return clampNumber(phi, this.#minPhi, this.#maxPhi)
  }

  #clampRadius(radius: number): number {
    return clampNumber(radius, this.#minRadius, this.#maxRadius)
  }
}

interface Spring {
  readonly stiffness: number
  readonly damping: number
}

/** The same direction between −π and π. */
export function wrapAngle(angle: number): number {
  // In `flyTo` a bookmark angle that is not finite thus means no turn.
  if (!Number.isFinite(angle)) return 0
  // Rounding down puts −π inside the range and π outside: π becomes −π. For 6.1 this is one turn,
  // which leaves about −0.18.
  const turns = Math.floor((angle + Math.PI) / (2 * Math.PI))
  return angle - turns * 2 * Math.PI
}

const clampFov = (degrees: number): number => clampNumber(degrees, 12, 115)
const atLeast = (low: number, value: number): number => clampNumber(value, low, Number.MAX_VALUE)
/**
 * For changes, where 0 means no movement; setting a goal skips such values instead.
 */
const finite = (value: number): number => (Number.isFinite(value) ? value : 0)
