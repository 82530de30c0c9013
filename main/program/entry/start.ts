import './hide-secrets.mjs'
import { homedir } from 'node:os'

if (!hasHome()) {
  console.error('Set HOME to a folder of your own.')
  process.exit(1)
}
// Later, because a build lets the modules that its parts share run before all others. Those of this one would find secrets.
await import('./main.ts')

/** In a container, a user may have neither a name nor a home. Many modules look for the home as they load. */
function hasHome(): boolean {
  try {
    return homedir() !== ''
  } catch {
    return false
  }
}
