const RIVER = 520 // pixels from bank to bank
const VIEW = 900 // pixels from the top to the bottom
const BOAT_Y = 680
const STEERING = 900 // how fast the boat turns aside
const DRAG = 2.2 // how soon it lies still again

const canvas = document.querySelector('canvas')
const context = canvas.getContext('2d')
const scoreText = document.querySelector('.score')
const message = document.querySelector('.message')
const held = new Set()

let boat,
  things,
  distance,
  nextRow,
  score,
  best = 0,
  isOver
let isSailing = false // from the first time that the person steers

function restart() {
  boat = { x: 0, speed: 0 }
  things = []
  distance = 0
  nextRow = 300
  score = 0
  isOver = false
  scoreText.textContent = score
}

/** The river bends; everything in it is placed from its middle. */
const middleAt = (place) => Math.sin(place / 420) * 90 + Math.sin(place / 170) * 30

function update(seconds) {
  if (isOver || !isSailing) return
  const flow = Math.min(520, 230 + distance / 60)
  distance += flow * seconds
  if (distance > nextRow) addRow()

  const steer = (held.has('right') ? 1 : 0) - (held.has('left') ? 1 : 0)
  boat.speed += (steer * STEERING - boat.speed * DRAG) * seconds
  boat.x += boat.speed * seconds
  const middle = middleAt(distance)
  if (Math.abs(boat.x - middle) > RIVER / 2 - 30) return end('The boat ran ashore')

  for (const thing of things) {
    const isNear = Math.hypot(thing.x - boat.x, distance - thing.place) < thing.radius + 20
    if (!isNear || thing.isTaken) continue
    if (thing.kind === 'rock') return end('The boat hit a rock')
    thing.isTaken = true
    scoreText.textContent = ++score
  }
  things = things.filter(({ place }) => place > distance - 300)
}

/** One rock on one side, and a lantern on the way past it. */
function addRow() {
  const place = distance + BOAT_Y + 60
  const side = Math.random() < 0.5 ? -1 : 1
  const middle = middleAt(place)
  const radius = 34 + Math.random() * 30
  things.push({ kind: 'rock', place, x: middle + side * (50 + Math.random() * 110), radius })
  things.push({ kind: 'lantern', place, x: middle - side * (70 + Math.random() * 90), radius: 16 })
  nextRow = distance + Math.max(170, 260 - distance / 200)
}

function end(reason) {
  isOver = true
  best = Math.max(best, score)
  message.textContent = `${reason}. Your best: ${best}. Press space or tap to sail again`
}

function draw() {
  const scale = canvas.height / VIEW
  context.setTransform(scale, 0, 0, scale, canvas.width / 2 - middleAt(distance) * 0.5 * scale, 0)
  drawRiver(canvas.width / scale)
  for (const thing of things) {
    const y = BOAT_Y - (thing.place - distance)
    if (thing.kind === 'rock') drawRock(thing, y)
    else if (!thing.isTaken) drawLantern(thing, y)
  }
  drawBoat()
}

function drawRiver(width) {
  context.fillStyle = '#5f9b57'
  context.fillRect(-width * 1.5, 0, width * 3, VIEW)
  for (const [edge, color] of [
    [22, '#d9c58b'],
    [0, '#3f9ea3'],
    [-70, '#48adb0'],
  ]) {
    context.beginPath()
    const bank = (side) => (y) =>
      context.lineTo(middleAt(distance + BOAT_Y - y) + side * (RIVER / 2 + edge), y)
    const steps = Array.from({ length: VIEW / 20 + 2 }, (_, step) => step * 20)
    steps.forEach(bank(-1))
    steps.reverse().forEach(bank(1))
    context.fillStyle = color
    context.fill()
  }
  drawTrees()
  context.fillStyle = '#ffffff30'
  for (let wave = 0; wave < 26; wave++) {
    const y = (wave * 137 + distance) % VIEW
    const x = middleAt(distance + BOAT_Y - y) + (((wave * 89) % 400) - 200)
    context.fillRect(x, y, 26 + (wave % 4) * 8, 3)
  }
}

/** Trees stand where they are: their number in the row along the river decides how they look. */
function drawTrees() {
  const first = Math.floor((distance - 300) / 70)
  for (let tree = first + 18; tree >= first; tree--) {
    const side = tree % 2 === 0 ? -1 : 1
    const size = 26 + (Math.abs(tree * 37) % 24)
    const x = middleAt(tree * 70) + side * (RIVER / 2 + 70 + (Math.abs(tree * 61) % 260))
    const y = BOAT_Y - (tree * 70 - distance)
    ellipse(x + 8, y + 10, size, size, '#3f7440')
    ellipse(x, y, size, size, '#74b56a')
    ellipse(x - size * 0.25, y - size * 0.3, size * 0.5, size * 0.45, '#8fca80')
  }
}

function drawRock({ x, radius }, y) {
  ellipse(x, y + 8, radius * 1.15, radius * 0.95, '#ffffff38')
  ellipse(x, y, radius, radius * 0.85, '#6d7178')
  ellipse(x - radius * 0.2, y - radius * 0.25, radius * 0.6, radius * 0.4, '#8f949c')
}

function drawLantern({ x }, y) {
  ellipse(x, y, 34, 34, '#ffd97a40')
  ellipse(x, y, 16, 18, '#ffb84d')
  ellipse(x, y, 8, 10, '#fff1c4')
}

function drawBoat() {
  context.save()
  context.translate(boat.x, BOAT_Y)
  context.rotate(boat.speed / 900)
  polygon('#ffffff', [0, -44], [24, 8], [14, 34], [-14, 34], [-24, 8])
  polygon('#dfe6ea', [0, -44], [24, 8], [14, 34], [0, 20])
  polygon('#f26d5b', [0, -20], [12, 12], [-12, 12])
  context.restore()
}

function polygon(color, ...points) {
  context.beginPath()
  for (const [x, y] of points) context.lineTo(x, y)
  context.fillStyle = color
  context.fill()
}

function ellipse(x, y, width, height, color) {
  context.beginPath()
  context.ellipse(x, y, width, height, 0, 0, Math.PI * 2)
  context.fillStyle = color
  context.fill()
}

function resize() {
  canvas.width = innerWidth * devicePixelRatio
  canvas.height = innerHeight * devicePixelRatio
}

let previous = performance.now()
function frame(now) {
  // After a pause in another window the game goes on where it was.
  update(Math.min(0.05, (now - previous) / 1000))
  previous = now
  draw()
  requestAnimationFrame(frame)
}

const SIDES = { ArrowLeft: 'left', KeyA: 'left', ArrowRight: 'right', KeyD: 'right' }
addEventListener('keydown', ({ code, repeat }) => {
  if (SIDES[code]) hold(SIDES[code])
  if (code === 'Space' && !repeat && isOver) restart()
})
addEventListener('keyup', ({ code }) => held.delete(SIDES[code]))
addEventListener('pointerdown', ({ clientX }) =>
  isOver ? restart() : hold(clientX < innerWidth / 2 ? 'left' : 'right'),
)
for (const type of ['pointerup', 'pointercancel', 'blur']) addEventListener(type, () => held.clear())
addEventListener('resize', resize)

function hold(side) {
  message.textContent = ''
  isSailing = true
  held.add(side)
}

resize()
restart()
requestAnimationFrame(frame)
