const ORBIT_SPEED = 2.6 // radians in a second, faster with every planet
const FLIGHT_SPEED = 520 // pixels in a second
const GAP = 250 // from planet to planet
const COLORS = ['#ff8a5c', '#ffd166', '#7bdff2', '#b8a1ff', '#8ce99a']

const canvas = document.querySelector('canvas')
const context = canvas.getContext('2d')
const scoreText = document.querySelector('.score')
const message = document.querySelector('.message')

let planets,
  spark,
  camera,
  score,
  best = 0,
  isOver

function restart() {
  planets = [{ x: 0, y: 0, radius: 46, color: COLORS[0] }]
  while (planets.length < 5) addPlanet()
  spark = { planet: 0, angle: Math.PI, direction: 1, x: 0, y: 0, trail: [] }
  camera = -120
  isOver = false
  setScore(0)
}

/** Each planet is a little smaller and may lie further to the side. */
function addPlanet() {
  const number = planets.length
  const side = Math.min(150, 60 + number * 8)
  planets.push({
    x: (Math.random() * 2 - 1) * side,
    y: planets.at(-1).y - GAP,
    radius: Math.max(24, 46 - number * 1.2),
    color: COLORS[number % COLORS.length],
  })
}

function setScore(value) {
  score = value
  best = Math.max(best, score)
  scoreText.textContent = score
}

const orbitOf = (planet) => planet.radius + 34

/** Lets go of the planet: the spark flies on in the direction in which it moved. */
function release() {
  if (isOver) return restart()
  if (spark.planet === undefined) return
  message.textContent = ''
  const heading = spark.angle + (Math.PI / 2) * spark.direction
  spark.velocity = { x: Math.cos(heading) * FLIGHT_SPEED, y: Math.sin(heading) * FLIGHT_SPEED }
  spark.from = spark.planet
  spark.planet = undefined
}

function update(seconds) {
  if (isOver) return
  if (spark.planet === undefined) fly(seconds)
  else {
    const planet = planets[spark.planet]
    spark.angle += ORBIT_SPEED * (1 + score * 0.03) * spark.direction * seconds
    spark.x = planet.x + Math.cos(spark.angle) * orbitOf(planet)
    spark.y = planet.y + Math.sin(spark.angle) * orbitOf(planet)
    camera += (planet.y - 120 - camera) * Math.min(1, seconds * 4)
  }
  spark.trail.push({ x: spark.x, y: spark.y })
  if (spark.trail.length > 24) spark.trail.shift()
}

function fly(seconds) {
  spark.x += spark.velocity.x * seconds
  spark.y += spark.velocity.y * seconds
  const caught = planets.findIndex(
    (planet, index) =>
      index !== spark.from && Math.hypot(spark.x - planet.x, spark.y - planet.y) < orbitOf(planet),
  )
  if (caught !== -1) return land(caught)
  if (Math.abs(spark.x) > 420 || Math.abs(spark.y - camera) > 560) {
    isOver = true
    message.textContent = `Lost in space. Your best: ${best}. Press space or tap to try again`
  }
}

function land(index) {
  const planet = planets[index]
  spark.angle = Math.atan2(spark.y - planet.y, spark.x - planet.x)
  // It circles on in the direction from which it came.
  const turn = Math.cos(spark.angle) * spark.velocity.y - Math.sin(spark.angle) * spark.velocity.x
  spark.direction = turn < 0 ? -1 : 1
  spark.planet = index
  setScore(Math.max(score, index))
  while (planets.length < index + 5) addPlanet()
}

function draw() {
  const { width, height } = canvas
  const scale = Math.min(width / 700, height / 800)
  context.setTransform(1, 0, 0, 1, 0, 0)
  context.clearRect(0, 0, width, height)
  drawStars(width, height)
  context.setTransform(scale, 0, 0, scale, width / 2, height / 2 - camera * scale)

  for (const planet of planets) {
    circle(planet.x, planet.y, orbitOf(planet))
    context.strokeStyle = '#ffffff30'
    context.lineWidth = 2
    context.setLineDash([4, 10])
    context.stroke()
    circle(planet.x, planet.y, planet.radius)
    context.fillStyle = planet.color
    context.fill()
    circle(planet.x - planet.radius * 0.3, planet.y - planet.radius * 0.3, planet.radius * 0.45)
    context.fillStyle = '#ffffff38'
    context.fill()
  }
  spark.trail.forEach(({ x, y }, index) => {
    circle(x, y, 3 + index / 5)
    context.fillStyle = `rgb(255 244 214 / ${index / 30})`
    context.fill()
  })
  circle(spark.x, spark.y, 10)
  context.fillStyle = '#fff4d6'
  context.fill()
}

/** Stars drift more slowly than the planets, so they seem far away. */
function drawStars(width, height) {
  context.fillStyle = '#ffffff80'
  for (let star = 0; star < 90; star++) {
    const y = (star * 197 - camera * 0.3 * (1 + (star % 3))) % height
    context.fillRect((star * 331) % width, y < 0 ? y + height : y, 1 + (star % 3), 1 + (star % 3))
  }
}

function circle(x, y, radius) {
  context.beginPath()
  context.arc(x, y, radius, 0, Math.PI * 2)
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

addEventListener('resize', resize)
addEventListener('pointerdown', release)
addEventListener('keydown', (event) => {
  if (event.code === 'Space' && !event.repeat) release()
})
resize()
restart()
requestAnimationFrame(frame)
