// Fonts that an effect names in rules of its own style sheets fail silently: it plays on in another font. The framing
// page is told, as it is of those that a template names.

/** A rule that comes again with the next cue fails again. */
const told = new Set<string>()

document.fonts.addEventListener('loadingerror', ({ fontfaces }) => {
  for (const { family } of fontfaces) {
    if (told.has(family)) continue
    told.add(family)
    parent.postMessage({ type: 'sceneforge-error', message: `font: ${family.replace(/^"|"$/g, '')}` }, '*')
  }
})
