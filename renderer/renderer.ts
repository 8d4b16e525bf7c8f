import { assistant } from './assistant/assistant'
import { aiConnection } from './assistant/connection'
import { loginAlerts } from './attention/login-alerts'
import { notificationCentre } from './attention/notifications'
import { accountPage } from './frame/account'
import { appSettingsPage } from './frame/app-settings'
import { startPage } from './frame/entry/entry'
import { inquiriesPage } from './inquiries/inquiries'
import { mountInquirySettings } from './inquiries/inquiry-settings'
import { mountOrderSettings } from './orders/order-settings'
import { ordersPage } from './orders/workboard'
import { productsPage } from './products/products'
import { storesPage } from './stores/stores'
import { reportButton } from './support/report-dialog'
import { reportsPage } from './support/sent-reports'
import { statusPage } from './support/status-page'
import { element } from './ui/elements'

// The window's title is all that the taskbar shows of it.
kovela.app.onOpenCount((count) => {
  document.title = count > 0 ? `(${count}) 코벨라` : '코벨라'
})
const root = element('main', undefined, 'page')
document.body.append(root)
startPage(root, {
  pages: [
    ordersPage,
    inquiriesPage,
    productsPage,
    storesPage,
    appSettingsPage(aiConnection),
    accountPage,
    statusPage,
    reportsPage,
  ],
  drawers: { orders: mountOrderSettings, inquiries: mountInquirySettings },
  parts: [loginAlerts, assistant, reportButton, notificationCentre],
})
