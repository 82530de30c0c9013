import type { PageWorld, PageWorlds } from './page-world.ts'

/** Listens to a message of the shell's own code in every page, present and future. */
export function hearPages(
  worlds: PageWorlds,
  name: string,
  listener: (payload: unknown, world: PageWorld) => void,
): void {
  const known = new WeakSet<PageWorld>()
  worlds.on('ready', (world) => {
    if (known.has(world)) return // only its document is new
    known.add(world)
    world.on(name, (payload) => listener(payload, world))
  })
}
