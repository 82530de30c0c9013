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
const services = sections.flatMap(({ services = [] }) => services)

mount(Gallery, document.getElementById('gallery')!, { sections }, Layer.mergeAll(Layer.empty, ...services))
