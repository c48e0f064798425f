/** Runs once before all tests: what many of them need is made by one. */
import { prepareProgrammes } from '../household/tuner/programmes.js';

export default prepareProgrammes;
