import { serveThread } from '../../core/threads.ts'
import { pageText } from './page-text.ts'

const work = { pageText }
export type PageTextWork = typeof work
serveThread(work)
