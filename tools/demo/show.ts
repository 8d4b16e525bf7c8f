import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  doriNaver,
  hanaNaver,
  hanaSt11,
  hanaToss,
  seller,
  st11Store,
  stores,
  tossStore,
} from '../../stand-ins/seed'
import { Application } from '../application'
import { logInAtCenter } from './center-login'
import { sees } from './page-actions'
import { setUpShop } from './set-up-shop'
import type { StandIns } from './stand-ins'

const PICTURE_EVERY_MS = 5000

/** Opens the application for a person and waits until they close it. */
export async function show(standIns: StandIns, folder: string): Promise<boolean> {
  const dataFolder = join(folder, 'data', 'first')
  // The folder has to exist before the settings are written into it, and both must be done before
  // the application starts on this data.
  mkdirSync(dataFolder, { recursive: true })
  // Otherwise the first start would ask whether to start with the computer.
  const settings = { launchAtLogin: false, launchAtLoginAsked: true }
  writeFileSync(join(dataFolder, 'settings.json'), JSON.stringify(settings))
  const application = new Application({
    dataFolder,
    standIns: standIns.server.address,
    arguments: ['--as-installed'],
  })
  let isStopped = false
  // The flag is set before quitting, so a step that fails because the application goes away
  // already finds it set in the catch below.
  const stop = () => {
    isStopped = true
    void application.quit()
  }
  // With once, a second signal of the same kind no longer reaches this handler.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, stop)
  console.log(`Change orders, logins and failures of the stand-ins here: ${standIns.server.controlUrl}`)
  const { commerceId, password } = doriNaver
  console.log(`One store still waits for its login: ${commerceId}, password ${password}`)
  try {
    await signIn(application)
    await logInAtCenter(application, stores[0], hanaNaver.commerceId, hanaNaver.password)
    await logInAtCenter(application, tossStore, hanaToss.email, hanaToss.password)
    await logInAtCenter(application, st11Store, hanaSt11.loginId, hanaSt11.password)
    await setUpShop(application)
    // An empty variable counts like a missing one. On other platforms this is false and no
    // pictures are taken.
    const hidden = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
    if (hidden) await takePictures(application, join(folder, 'pictures'))
  } catch (error) {
    // The caller deletes its data next.
    await application.quit()
    // After a signal an error is taken as a result of quitting, and the exit code alone decides
    // the answer.
    if (!isStopped) throw error
  }
  return (await application.ended) === 0
}

async function signIn(application: Application) {
  await application.waitFor('page-shown')
  await sees(application, '로그인')
  // The inputs are taken in document order, the email first. JSON.stringify turns the values into
  // quoted literals for the script, and requestSubmit fires the form's submit event as a click
  // would.
  await application.page(`{
    const [email, password] = document.querySelectorAll('form input')
    email.value = ${JSON.stringify(seller.email)}
    password.value = ${JSON.stringify(seller.password)}
    email.form.requestSubmit()
  }`)
  await sees(application, seller.name)
}

/** For a machine without a display: saves a picture of the page whenever it has changed. */
async function takePictures(application: Application, folder: string) {
  // Without the recursive option this throws if the folder is already there, so it must be new for
  // each run.
  mkdirSync(folder)
  console.log(`No display here: the page is drawn to ${folder}. Ctrl+C ends the demo.`)
  let count = 0
  let last = Buffer.alloc(0)
  const take = async () => {
    // The number moves on only when the picture differs from the last one. The first goes to
    // page-1.png. While the page stays the same, page-2.png is written over again and again, and
    // page-3.png comes after a change.
    const file = join(folder, `page-${count + 1}.png`)
    await application.picture(file)
    const picture = readFileSync(file)
    if (!picture.equals(last)) count++
    last = picture
  }
  // A failure of this first picture reaches the caller, while those of the timer below are
  // ignored.
  await take()
  const timer = setInterval(() => void take().catch(() => {}), PICTURE_EVERY_MS)
  // The interval would otherwise keep the process alive after the application has ended.
  void application.ended.then(() => clearInterval(timer))
}
