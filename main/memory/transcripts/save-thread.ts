import { workerData } from 'node:worker_threads'
import { saveConversation } from './save-conversation.ts'

// Runs in a thread of its own, for one conversation.
saveConversation(workerData)
