// Picture projects, and the waiting art of both kinds of project. What `pic` says in place of the video words is
// listed in forPicture.
import { say } from './say'

/**
 * `forPicture` lays the groups here over the video words, so a key in `seg`, `kitchen`,
 * `failures`, `fx` or `props` has to match the one it replaces. `kinds` replaces its counterpart
 * whole and must carry all of its keys.
 */
export const en = {
  pic: {
    pick: 'Choose a picture',
    // Expects the names already joined into one string. `forPicture` does not put this over the
    // top-level `skipped`, so it has to be read from `pic` itself.
    skipped: (names: string) => say`Not a readable picture: ${names}`,
    // Takes a phrase without its full stop, which is added here: 'Not a readable picture: a.txt'
    // becomes 'Not a readable picture: a.txt. It has to be…'.
    unreadable: (skipped: string) => say`${skipped}. It has to be a whole PNG, JPEG or WebP file.`,
    notHere: 'Picture not on this Mac',
    size: 'Size',
    tick: 'Select',
    untick: 'Unselect',
    tickAll: 'Select all',
    tickNone: 'Unselect all',
    showAll: 'Show all',
    showNone: 'Hide all',
    erase: (name: string) => say`Erase "${name}"`,
    show: 'Show',
    hide: 'Hide',
    add: 'Add as element',
    added: (name: string) => say`Added "${name}"`,
    addFailed: "Couldn't add it. Try again.",
    textReset: 'Back to the original words',
    textFailed: "These words can't be changed. Try again, or ask in Chat.",
    // The selected count comes first, then the total: (2, 5) gives '2 / 5 selected'. Both are
    // numbers, so the compiler won't notice a swap.
    ticked: (n: number, of: number) => say`${n} / ${of} selected`,
    // Zero drops the brackets, and 3 gives 'Save to My Effects (3)'. Even the text without a value
    // needs `say`, because `reworded` does not reword what a function returns.
    save: (n: number) => (n === 0 ? say`Save to My Effects` : say`Save to My Effects (${n})`),
    saved: 'In My Effects',
    // Only 1 takes the singular, so 0 reads '0 elements are in My Effects'. The verb changes along
    // with the noun, hence two whole sentences.
    savedToast: (n: number) =>
      n === 1 ? say`1 element is in My Effects` : say`${n} elements are in My Effects`,
    removedOne: (name: string) => say`Deleted “${name}”.`,
    // Has no form for one: 3 gives 'Deleted 3 elements.', while a single element has `removedOne`,
    // which names it.
    removedMany: (n: number) => say`Deleted ${n} elements.`,
    saveFailed: "Couldn't save it. Try again.",
    remove: (n: number) => (n === 0 ? say`Delete` : say`Delete (${n})`),
    kinds: {
      regular: 'Text',
      flower: 'Styled text',
      other: 'Graphic',
    },
    failures: {
      'no-video': 'The picture is no longer where it was imported from.',
      'no-frames': 'This picture could not be read.',
    },
    seg: {
      find: 'Get elements',
      none: 'No elements found in this picture.',
      extract: (n: number) => (n === 1 ? say`Extract ${n} element` : say`Extract ${n} elements`),
      again: 'Get elements again',
      docVideo: 'Original picture',
      docEffects: 'Extracted elements',
    },
    kitchen: {
      // `now` is how many bake at once, `done` how many are out and `of` how many there are in
      // all. (2, 1, 4) gives 'Baking 2 elements together, 1 of 4 out'.
      baking: (now: number, done: number, of: number) => {
        // With a total of 0 or 1 a tally would say nothing, so the other two numbers are ignored.
        if (of < 2) return say`Baking your element`
        // Anything up to 1 reads as one, so `now` at 0 still says 'Baking one element'.
        const together = now > 1 ? say`Baking ${now} elements together` : say`Baking one element`
        // `together` was reworded when it was made and goes in here as a value, so the rules don't
        // run over it twice.
        return done === 0 ? together : say`${together}, ${done} of ${of} out`
      },
      stove: 'Your picture is on the stove',
      allOut: (n: number) =>
        n === 1
          ? say`Your element is out of the oven, and it's all yours.`
          : say`All ${n} elements are out of the oven, and they're all yours.`,
      // Says 'All', so it fits only when nothing is missing; a partial result has `someExtracted`.
      allExtracted: (n: number) =>
        n === 1 ? say`The element is extracted` : say`All ${n} elements are extracted`,
      // What was made comes first, the total second: (3, 5) gives '3 of 5 elements extracted'.
      someExtracted: (made: number, n: number) => say`${made} of ${n} elements extracted`,
      found: (n: number) => (n === 1 ? say`Found 1 element` : say`Found ${n} elements`),
    },
    fx: {
      source: 'Original picture',
      effect: 'Extracted element',
    },
    props: {
      picture: 'picture',
      position: 'position',
      size: 'size',
      'font-words': 'font',
    },
  },
  kitchen: {
    menu: 'The menu is ready',
    queued: 'Next in line for the oven',
    // In a picture project `pic.kitchen.baking` takes the place of this one. The merged table has
    // the type of the whole table, so both must keep the same parameters in the same order.
    baking: (now: number, done: number, of: number) => {
      if (of < 2) return say`Baking your effect`
      const together = now > 1 ? say`Baking ${now} effects together` : say`Baking one effect`
      // (3, 2, 6) gives 'Baking 3 effects together, 2 of 6 out'; before the first is out, the
      // tally is left off.
      return done === 0 ? together : say`${together}, ${done} of ${of} out`
    },
    stove: 'Your video is on the stove',
    done: 'Job done',
    allOut: (n: number) =>
      n === 1
        ? say`Your effect is out of the oven, and it's all yours.`
        : say`All ${n} effects are out of the oven, and they're all yours.`,
    allExtracted: (n: number) =>
      n === 1 ? say`The effect is extracted` : say`All ${n} effects are extracted`,
    someExtracted: (made: number, n: number) => say`${made} of ${n} effects extracted`,
    found: (n: number) => (n === 1 ? say`Found 1 effect` : say`Found ${n} effects`),
    see: 'Take a look',
    openMine: 'Open My Effects',
    courses: {
      open: 'Unwrapping your video',
      slice: 'Slicing it into moments',
      carry: 'Carrying them to the kitchen',
      taste: 'Tasting every frame',
      frames: 'Picking the ripest frames',
      speech: 'Listening to it simmer',
      ai: 'Baking your effects',
      table: 'Warming up the oven',
      look: 'Learning its secret recipe',
      write: 'Whisking up the batter',
      refine: 'Baking until golden',
      check: 'One last taste',
      serve: 'Plating it for you',
      picOpen: 'Unwrapping your picture',
      picTaste: 'Tasting every corner',
      picCut: 'Slicing along the edges',
      picEdge: 'Trimming the crust',
      pour: 'Pouring in the flavors',
      finish: 'Decorating your video',
    },
    whispers: {
      open: ['Something delicious is hiding in here.'],
      slice: ['Thin as petals, one after another.', 'Not a single glimmer left on the board.'],
      carry: ['Still warm. Mind the steam.', 'The chef is already smiling.'],
      taste: [
        'Somewhere in here, an effect is waiting to be noticed.',
        'Following the scent of every glow and shadow.',
        'A pinch of motion, a hint of light…',
        'Good things take a slow simmer.',
        'Was that a spark of lemon, or a flower caption blooming?',
        "Writing tonight's menu, one dish at a time.",
      ],
      frames: ['Only the sweetest ones make it to the bowl.'],
      speech: ['Every word has a flavor.', 'Shh. It is telling us how it wants to be cooked.'],
      table: ['The candles are lit. The oven is humming.', 'Every great dish begins with a little warmth.'],
      look: [
        'Reading the original like an old love letter.',
        'Measuring every curve, every fade, every beat.',
        'So that is how it gets its sparkle.',
      ],
      write: [
        'Folding color into motion, gently.',
        'The first version is taking shape.',
        'A spoon of timing, a dusting of glow.',
      ],
      refine: [
        'Comparing every bite with the original.',
        'A touch more heat, a pixel to the left.',
        'Nearly there. The crust is singing.',
        "We don't serve it until it tastes the same.",
      ],
      check: ['Perfect. Well, let us make sure.'],
      serve: ['A drizzle of shine, and it is yours.'],
      picOpen: ['The best bites hide in the corners.'],
      picTaste: [
        'Somewhere in here, an element is waiting to be noticed.',
        'Following the scent of every curve and color.',
        'Good things take a slow simmer.',
        "Writing today's menu, one dish at a time.",
      ],
      picCut: ['Every slice clean, not a crumb left behind.'],
      picEdge: ['A pixel here, a pixel there.'],
      pour: ['A ribbon of flavor, all the way down.'],
      finish: [
        'A cherry here, a sparkle there.',
        'Piping the captions on, word by word.',
        'It is going to be too pretty to eat.',
        'One more pinch of stardust.',
      ],
    },
  },
}

/**
 * The type compares keys and signatures, not lengths: the lists in `whispers` are plain string
 * arrays, so a Chinese list may be longer or shorter than the English one without a compile error.
 */
export const zh: typeof en = {
  pic: {
    pick: '选择图片',
    skipped: names => say`读不了的图片：${names}`,
    // The Chinese full stop is added here, so the phrase passed in must end without one.
    unreadable: skipped => say`${skipped}。需要完整的 PNG、JPEG 或 WebP 文件。`,
    notHere: '图片不在这台电脑上',
    size: '大小',
    tick: '选上',
    untick: '取消选择',
    tickAll: '全选',
    tickNone: '全不选',
    showAll: '全部显示',
    showNone: '全部隐藏',
    erase: name => say`抹去「${name}」`,
    show: '显示',
    hide: '隐藏',
    add: '添加为元素',
    added: name => say`已添加「${name}」`,
    addFailed: '没能添加，再试一次。',
    textReset: '换回原来的字',
    textFailed: '这些字没改成。再试一次，或在 Chat 里说。',
    ticked: (n, of) => say`已选 ${n} / ${of}`,
    save: n => (n === 0 ? say`保存到我的特效` : say`保存到我的特效（${n}）`),
    saved: '已在我的特效里',
    // One text serves every count, since the Chinese noun and verb don't change with number.
    savedToast: n => say`${n} 个元素已存进我的特效`,
    removedOne: name => say`已删除「${name}」。`,
    removedMany: n => say`已删除 ${n} 个元素。`,
    saveFailed: '没能保存，再试一次。',
    remove: n => (n === 0 ? say`删除` : say`删除（${n}）`),
    kinds: {
      regular: '文字',
      flower: '花字',
      other: '图形',
    },
    failures: {
      'no-video': '图片不在导入时的位置了。',
      'no-frames': '这张图片读不了。',
    },
    seg: {
      find: '提取元素',
      none: '这张图里没找到元素。',
      extract: n => say`提取 ${n} 个元素`,
      again: '重新提取',
      docVideo: '原图',
      docEffects: '提取的元素',
    },
    kitchen: {
      // Same branches as in English: (1, 0, 1) stops at the first line, (1, 0, 3) gives '正在烤 1
      // 个元素' and (2, 1, 4) gives '2 个元素一起烤，出炉 1 / 4'.
      baking: (now, done, of) => {
        if (of < 2) return say`正在烤你的元素`
        const together = now > 1 ? say`${now} 个元素一起烤` : say`正在烤 1 个元素`
        return done === 0 ? together : say`${together}，出炉 ${done} / ${of}`
      },
      stove: '你的图片正在灶上',
      allOut: n => (n === 1 ? say`你的元素出炉了，都归你。` : say`${n} 个元素都出炉了，都归你。`),
      // The case of 1 is not about a plural form: '都' means all of several, so a single element
      // needs a sentence without it.
      allExtracted: n => (n === 1 ? say`元素提取好了` : say`${n} 个元素都提取好了`),
      someExtracted: (made, n) => say`提取好了 ${made} / ${n} 个元素`,
      found: n => say`认出 ${n} 个元素`,
    },
    fx: {
      source: '原图',
      effect: '提取的元素',
    },
    props: {
      picture: '图片',
      position: '位置',
      size: '大小',
      'font-words': '字体',
    },
  },
  kitchen: {
    menu: '菜单写好了',
    queued: '下一个就进烤箱',
    baking: (now, done, of) => {
      if (of < 2) return say`正在烤你的特效`
      const together = now > 1 ? say`${now} 个特效一起烤` : say`正在烤 1 个特效`
      // The total stands before the finished count here, the reverse of the parameter order and of
      // the picture wording: (2, 1, 4) ends in '4 个里出炉了 1 个'.
      return done === 0 ? together : say`${together}，${of} 个里出炉了 ${done} 个`
    },
    stove: '你的视频正在灶上',
    done: '大功告成',
    allOut: n => (n === 1 ? say`这个特效出炉了，它是你的了。` : say`${n} 个特效全部出炉，都是你的了。`),
    allExtracted: n => (n === 1 ? say`特效已经提取出来了` : say`${n} 个特效全部提取出来了`),
    // Total first again, against the order of the parameters: (3, 5) gives '5 个特效里提取出了 3 个'.
    someExtracted: (made, n) => say`${n} 个特效里提取出了 ${made} 个`,
    found: n => say`认出 ${n} 个特效`,
    see: '看看成果',
    openMine: '打开「我的特效」',
    courses: {
      open: '拆开你的视频',
      slice: '切成一片片瞬间',
      carry: '趁热端进厨房',
      taste: '一帧一帧细细品',
      frames: '挑最新鲜的画面',
      speech: '听它慢慢咕嘟',
      ai: '你的特效正在烘焙',
      table: '预热烤箱',
      look: '偷学它的秘方',
      write: '打发面糊，倒进模具',
      refine: '烤到金黄',
      check: '出炉前再尝一口',
      serve: '为你摆盘',
      picOpen: '拆开你的图片',
      picTaste: '一处一处细细品',
      picCut: '沿着边切下来',
      picEdge: '把边角修整齐',
      pour: '把味道慢慢倒进去',
      finish: '给你的视频裱花',
    },
    whispers: {
      open: ['里面藏着好吃的东西。'],
      slice: ['薄如花瓣，一片又一片。', '一丝微光都不落在砧板上。'],
      carry: ['还热着呢，小心蒸汽。', '主厨已经在笑了。'],
      taste: [
        '某一帧里，有个特效正等着被发现。',
        '循着每一道光影的香气找过去。',
        '一撮动感，一点微光……',
        '好东西，要小火慢炖。',
        '刚才那一下，是柠檬的火花，还是花字开了？',
        '正在写今晚的菜单，一道一道来。',
      ],
      frames: ['只有最甜的那几颗才能进碗。'],
      speech: ['每个字都有自己的味道。', '嘘，它在说自己想怎么被烹调。'],
      table: ['蜡烛点好了，烤箱在轻轻哼歌。', '每道好菜，都从一点暖意开始。'],
      look: [
        '像读一封旧情书那样读原片。',
        '量好每一道弧线、每一次淡入、每一拍。',
        '原来它的闪光是这么来的。',
      ],
      write: ['把颜色轻轻拌进动作里。', '第一版正在成形。', '一勺节奏，撒一层光。'],
      refine: [
        '每一口都和原片比一比。',
        '火再大一点，往左挪一个像素。',
        '快好了，外皮在噼啪作响。',
        '味道不一样，我们不上桌。',
      ],
      check: ['完美。不过，还是再确认一下。'],
      serve: ['淋上一道光，它就是你的了。'],
      picOpen: ['好味道都藏在边角里。'],
      picTaste: [
        '某一处里，有个元素正等着被发现。',
        '循着每一道线条和颜色的香气找过去。',
        '好东西，要小火慢炖。',
        '正在写今天的菜单，一道一道来。',
      ],
      picCut: ['每一块都切得整整齐齐，一点不掉渣。'],
      picEdge: ['这边一点，那边一点。'],
      pour: ['像缎带一样，一路流到底。'],
      finish: [
        '这儿一颗樱桃，那儿一点星光。',
        '把字幕一个字一个字裱上去。',
        '会好看到舍不得吃。',
        '再撒一撮星尘。',
      ],
    },
  },
}
