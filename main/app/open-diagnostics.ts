import { DiagnosticsPublisher } from '../diagnostics/diagnostics-publisher'
import type { AppContext } from './app-context'
import type { RoomHandlers } from './room-handlers'

/** Shows the page what the log has found. */
export function openDiagnostics({ shell, clock, diagnostics, emit, notices, ends }: AppContext) {
  const publisher = new DiagnosticsPublisher({
    clock,
    diagnostics,
    notice: (batch) => notices.emit(batch),
    show: (snapshot) => emit('diagnostics', 'onUpdated', snapshot),
  })
  ends.add(() => publisher.stop())
  return {
    handlers: {
      diagnostics: {
        get: () => diagnostics.snapshot(),
        resume: (operation) => diagnostics.resume(operation),
        openLogs: () =>
          shell.openFolder(diagnostics.logsPath).catch((cause) => {
            throw new Error('로그 폴더를 열지 못했습니다.', { cause })
          }),
      },
    } satisfies RoomHandlers,
  }
}
