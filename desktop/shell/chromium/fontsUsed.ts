/*
 * Reads a tab's whole document tree once, picks the elements that hold text of their own, and asks
 * the browser for each which faces drew it and which font-family its style names. The node ids
 * that join these steps come from the one DOM.getDocument call, so both domains stay enabled until
 * the lookups are done or one has failed.
 */
import { asList, asString, isRecord } from '../../../shared/narrow'
import type { FontUse } from '../shell'
import type { DevtoolsSession } from './devtools'

type Node = {
  nodeId: number
  nodeType: number
  nodeName: string
  nodeValue: string
  children?: Node[]
  shadowRoots?: Node[]
  contentDocument?: Node
}
const TEXT = 3

/** Which faces drew the text of each element, in document order. */
export async function fontsUsed(tab: DevtoolsSession): Promise<FontUse[]> {
  await tab.send('DOM.enable')
  await tab.send('CSS.enable')
  try {
    const { root } = await tab.send('DOM.getDocument', { depth: -1, pierce: true })
    const uses = await Promise.all(textElements(root as Node).map(element => useOf(tab, element)))
    return uses.filter(use => use !== null)
  } finally {
    await tab.send('CSS.disable')
    await tab.send('DOM.disable')
  }
}

function textElements(node: Node): { nodeId: number; text: string }[] {
  if (['SCRIPT', 'STYLE'].includes(node.nodeName.toUpperCase())) return []
  const children = node.children ?? []
  // Only direct text children count: in A<i>B</i> the outer element gets "A" and the i gets "B",
  // so no text is reported twice.
  const text = children.map(child => (child.nodeType === TEXT ? child.nodeValue : '')).join('')
  const below = [
    ...(node.shadowRoots ?? []),
    ...(node.contentDocument ? [node.contentDocument] : []),
    ...children,
  ]
  // Type 1 is an element. Text of nothing but white space gives no entry; other text is kept
  // untrimmed.
  const own = node.nodeType === 1 && text.trim() ? [{ nodeId: node.nodeId, text }] : []
  return [...own, ...below.flatMap(textElements)]
}

async function useOf(tab: DevtoolsSession, { nodeId, text }: { nodeId: number; text: string }) {
  const [{ fonts }, { computedStyle }] = await Promise.all([
    tab.send('CSS.getPlatformFontsForNode', { nodeId }),
    tab.send('CSS.getComputedStyleForNode', { nodeId }),
  ])
  const faces = asList(fonts)
    .filter(isRecord)
    .map(font => ({
      family: asString(font.familyName),
      postscript: asString(font.postScriptName),
      custom: font.isCustomFont === true,
      glyphs: Number(font.glyphCount),
    }))
  // Without a face there is nothing to report; fontsUsed filters the null out.
  if (faces.length === 0) return null
  const style = asList(computedStyle).filter(isRecord)
  return { text, asked: asString(style.find(entry => entry.name === 'font-family')?.value), faces }
}
