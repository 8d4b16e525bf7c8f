import { DAY } from '../../../shared/base/time'
import { DiagnosticsPublisher } from '../../diagnostics/diagnostics-publisher'
import { DiagnosticReporter } from '../../diagnostics/reporter'
import type { AppContext } from '../app-context'
import type { Account } from './open-account'
import type { Life } from './open-life'
import type { RoomHandlers } from '../room-handlers'

export type DiagnosticsRoom = ReturnType<typeof openDiagnostics>

/** Shows the page what the log has found, and tells the maker. */
export function openDiagnostics(
  { shell, clock, diagnostics, emit, notices, ends }: AppContext,
  { api, settings }: Account,
  life: Life,
) {
  const reporter = new DiagnosticReporter({
    clock,
    diagnostics,
    send: (report) => api.postDiagnosticReport(report),
    enabled: () => settings.getSettings().autoContractReports,
  })
  ends.add(() => reporter.stop())
  void reporter.retry()
  life.recurring({ name: 'diagnostic reports', every: DAY, where: 'always', run: reporter.retry })

  const publisher = new DiagnosticsPublisher({
    clock,
    diagnostics,
    notice: (batch) => notices.emit(batch),
    show: (snapshot) => emit('diagnostics', 'onUpdated', snapshot),
  })
  ends.add(() => publisher.stop())
  return {
    reporter,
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
