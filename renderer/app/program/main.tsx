import '../../ui/kit.css'
import { mount } from '#platform/page/index.ts'
import { FirstPage } from './first-page.tsx'

mount(FirstPage, document.getElementById('program')!, {})
