import type { XmlNode } from './xml.ts'
import { attributeOf, childOf, childrenOf, textOf } from './xml.ts'

/** An equation in a line, as it is typed: what stands above, below or in a root would run together with the rest. */
export function equationText(node: XmlNode | undefined): string {
  return (node?.children ?? []).map((child) => (typeof child === 'string' ? '' : partText(child))).join('')
}

function partText(node: XmlNode): string {
  const part = (name: string) => equationText(childOf(node, name))
  const script = (mark: string, name: string) => {
    const text = part(name)
    return text && `${mark}${grouped(text)}`
  }
  const low = () => script('_', 'sub')
  const high = () => script('^', 'sup')
  const setting = (name: string, usual: string) => {
    const found = childOf(node, `${node.name}Pr`, name)
    return found ? (attributeOf(found, 'val') ?? '') : usual
  }
  switch (node.name) {
    case 'del':
    case 'moveFrom':
      return ''
    case 't':
      return textOf(node)
    case 'br':
      return '\n'
    case 'f':
      return `(${grouped(part('num'))}/${grouped(part('den'))})`
    case 'sSub':
    case 'sSup':
    case 'sSubSup':
      return `${grouped(part('e'))}${low()}${high()}`
    case 'sPre':
      return `${low()}${high()}${part('e')}`
    case 'nary':
      return `${setting('chr', '∫')}${low()}${high()} ${part('e')}`
    case 'rad':
      return `${part('deg')}√${grouped(part('e'))}`
    case 'd': {
      const inside = childrenOf(node, 'e').map(equationText).join(setting('sepChr', '|'))
      return `${setting('begChr', '(')}${inside}${setting('endChr', ')')}`
    }
    case 'func':
      return `${part('fName')} ${part('e')}`
    case 'limLow':
      return `${part('e')}_${grouped(part('lim'))}`
    case 'limUpp':
      return `${part('e')}^${grouped(part('lim'))}`
    case 'm':
      return `[${childrenOf(node, 'mr')
        .map((row) => childrenOf(row, 'e').map(equationText).join(', '))
        .join('; ')}]`
    case 'eqArr':
      return childrenOf(node, 'e').map(equationText).join('; ')
    default:
      return equationText(node)
  }
}

/** In brackets, unless it is one sign, word or number, or has them. */
function grouped(text: string): string {
  let depth = 0
  const close = Array.from(text).findIndex((sign) => {
    depth += sign === '(' ? 1 : sign === ')' ? -1 : 0
    return depth === 0
  })
  const isOne = /^[\p{L}\p{M}\p{N}.,]*$/u.test(text) || close === Array.from(text).length - 1
  return isOne ? text : `(${text})`
}
