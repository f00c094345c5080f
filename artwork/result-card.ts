/** The older feedback on an answer: the bird above a card on which the page writes. It plays in a loop. */
import { swaying } from './answer-scene';
import type { Mood } from './bird';
import { animation, type Film, type Layer, type Point, picture, scene } from './lottie';
import { actor, beams, RIBBONS, ribbon } from './stage';

interface Result {
  headline: string;
  mood: Mood;
  look: keyof typeof RIBBONS;
  cardColor: string;
  with?: string;
  isParty?: boolean;
}
const STAGE_SIZE: Point = [715, 715];

export function resultCard({ headline, mood, look, cardColor, with: prop, isParty }: Result, film: Film) {
  const [from, until] = film.frames;
  const loop = { from, until };
  const paper = `<rect width="640" height="430" rx="56" fill="${RIBBONS[look].color}"/><rect x="12" y="12" width="616" height="406" rx="46" fill="${cardColor}"/>`;
  const layers: Layer[] = [
    ribbon(headline, RIBBONS[look], { at: [357, 288], scale: 108 }),
    picture(paper, [640, 430], { at: [357, 478] }),
    actor({
      mood,
      with: prop,
      wings: isParty ? swaying(95, 130, loop) : swaying(0, 8, loop),
      at: swaying<Point>([357, 150], [357, 138], loop),
      scale: 116,
    }),
    ...(isParty
      ? [
          beams(246, {
            at: [357, 250],
            turn: [
              [from, 0, 'linear'],
              [until, 30],
            ],
          }),
        ]
      : []),
  ];
  const scale = (Math.min(...film.size) / STAGE_SIZE[0]) * 100;
  return animation(film, [scene(layers, STAGE_SIZE, { scale })]);
}
