import { rmSync } from 'node:fs'
import { buildParts } from './build-parts.ts'
import { dist } from './parts.ts'

// npm run build: everything anew, and nothing else in dist/. `npm start` runs the same files.
rmSync(dist, { recursive: true, force: true })
await buildParts('main', 'pages', 'bridge')
