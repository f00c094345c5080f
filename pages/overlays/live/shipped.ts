/** The animations and sounds that ship with the page, by name. Animations are fetched when they are first played. */
import type { VectorAnimation } from '../kit/animation';

const animations = {
  ...import.meta.glob<VectorAnimation>('./animations/*.lottie.ts', { import: 'default' }),
  ...import.meta.glob<VectorAnimation>('../kit/animations/*.lottie.ts', { import: 'default' }),
};
const sounds = import.meta.glob<string>('./sounds/*.mp3', {
  eager: true,
  import: 'default',
  query: '?url&no-inline',
});

export async function loadShippedAnimation(name: string): Promise<VectorAnimation | undefined> {
  try {
    const load =
      animations[`./animations/${name}.lottie.ts`] ?? animations[`../kit/animations/${name}.lottie.ts`];
    return await load!();
  } catch (error) {
    console.error('Failed to load assets:', name, error);
    return undefined;
  }
}

export const getShippedSound = (name: string): string | undefined => sounds[`./sounds/${name}.mp3`];
