import './hide-secrets.mjs'

// Later, because a build lets the modules that its parts share run before all others. Those of this one would find secrets.
await import('./main.ts')
