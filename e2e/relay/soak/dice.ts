/** A seeded run takes one to two minutes on a machine that has nothing else to do. */
export const RUN_TIME_MS = 1_200_000;

/** Choices that follow from a seed. */
export class Dice {
  constructor(private state: number) {}

  /** Nothing from an empty list. */
  pick<Choice>(choices: readonly Choice[]): Choice {
    this.state = (Math.imul(this.state, 1_664_525) + 1_013_904_223) >>> 0;
    return choices[Math.floor((this.state / 2 ** 32) * choices.length)];
  }

  shuffled<Choice>(choices: readonly Choice[]): Choice[] {
    const left = [...choices];
    return choices.map(() => left.splice(this.pick([...left.keys()]), 1)[0]);
  }
}
