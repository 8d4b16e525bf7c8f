import { startPage } from './frame/entry/entry'
import { element } from './ui/elements'

const root = element('main', undefined, 'page')
document.body.append(root)
startPage(root)
