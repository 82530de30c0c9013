/// <reference types="vite/client" />
import '../ui/kit.css'
import './gallery.css'
import { Layer } from 'effect'
import { mount } from '#platform/page/index.ts'
import { Gallery } from './gallery.tsx'
import type { GallerySection } from './section.tsx'

/** Every file in `sections/` is a section of the gallery. */
const files = import.meta.glob<{ section: GallerySection }>('./sections/*.tsx', { eager: true })
const sections = Object.values(files).map(({ section }) => section)
/**
 * A section without services adds none.
 */
const services = sections.flatMap(({ services = [] }) => services)

const { fetch } = globalThis
// Asks the sections in order and answers with the first result that is not empty; other requests
// go to the real `fetch` kept above. It is in place before mounting, so that the first requests of
// a section already meet it. Bodies sent to `/api/` must be JSON.
globalThis.fetch = async (input, init) => {
  const path = typeof input === 'string' && input.startsWith('/api/') ? input : ''
  const body = path && init?.body ? JSON.parse(String(init.body)) : undefined
  const answer = path && sections.map(({ cloud }) => cloud?.(path, body)).find(Boolean)
  return answer ? Response.json(answer) : fetch(input, init)
}

mount(Gallery, document.getElementById('gallery')!, { sections }, Layer.mergeAll(Layer.empty, ...services))
