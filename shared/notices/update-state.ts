export interface UpdateState {
  currentVersion: string
  status: 'idle' | 'dev' | 'checking' | 'downloading' | 'latest' | 'ready' | 'deferred' | 'error'
  message: string
  version?: string
  percent?: number
}
