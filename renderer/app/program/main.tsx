/*
 * Starts the page: the document is dressed and scroll restoration installed before FirstPage is
 * mounted into `app`.
 */
import '../../ui/kit.css'
import { mount } from '#platform/page/index.ts'
import { dressDocument, findDesktopWindow } from './desktop-window.ts'
import { FirstPage } from './first-page.tsx'
import { installScrollRestoration } from './scroll-restoration.ts'

dressDocument(findDesktopWindow())
installScrollRestoration()
mount(FirstPage, document.getElementById('app')!, {})
