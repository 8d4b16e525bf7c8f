import { readFileSync, writeFileSync } from 'node:fs'

/** What an agent knows from one run to the next. Tests and people may change the file. */
export interface AgentMemory {
  loggedIn: boolean
  conversations: string[]
  /** How it answers questions about itself, if not as it should. */
  fault?: 'exit' | 'hang'
}

const fresh: AgentMemory = { loggedIn: true, conversations: [] }

export function recall(file: string): AgentMemory {
  try {
    return { ...fresh, ...JSON.parse(readFileSync(file, 'utf8')) }
  } catch {
    return fresh
  }
}

export const remember = (file: string, memory: AgentMemory) => writeFileSync(file, JSON.stringify(memory))
